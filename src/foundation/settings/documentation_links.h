#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "foundation/enums.h"

namespace tessary {

TESSARY_ENUM(DocumentationKeys, int32_t, None, VantryOverview, UploadSchema, PrefabSetup, SceneSetup, Baking,
             Simulators, LocalServers, MRS, AddBridge, AddLiveQuery, Schemas, RoomsAndWorlds, TessaryBridge,
             OnLiveQuerySynced, CloudService, SimFrame, ClientMessages, ClientConnectionPrefabs, LiveQuery, Authority,
             InputQueues, TessarySync, TagQuery, SceneTransitioning, ReleaseNotes, Parenting, GettingStarted,
             AutoSimulatorConnection, Overview, MaxQueryCount)

/// Builds the URLs of documentation pages, for messages that refer the reader to them. The URLs point to the
/// documentation of the version named in the runtime settings.
struct DocumentationLinks {
    static constexpr std::string_view DocsHost = "https://docs.tessary.example";
    static constexpr std::string_view UnpublishedDocsHost = "https://docs-preview.tessary.example";
    static constexpr std::string_view Dashboard = "https://dashboard.tessary.example";

    static std::string GetDocsUrl(DocumentationKeys key);
    static std::string GetDocsBaseUrl();
    static std::string GetUnpublishedDocsBaseUrl();
    static std::vector<DocumentationKeys> ActiveKeys();  ///< returns the keys that have a page
};

}  // namespace tessary
