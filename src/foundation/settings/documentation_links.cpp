/*
 * Joins a host, a version slug and a page path into a documentation URL. PathOf finds the path in
 * the documentationLinks table, while WithSlug takes the slug from the runtime settings. If these
 * hold no version, the URL has no slug and uses the published host. The settings are consulted at
 * each call, and no URL is cached here.
 */
#include "foundation/settings/documentation_links.h"

#include "foundation/errors.h"
#include "foundation/settings/runtime_settings.h"

namespace tessary {
namespace {

struct Page {
    DocumentationKeys key;
    std::string_view path;
};

using enum DocumentationKeys;
// Every key except None needs a row here, or PathOf throws for it. Paths are appended unchanged,
// so each begins with a slash, and some end with a fragment that selects a section. If a key had
// two rows, the first would win.
constexpr Page documentationLinks[] = {
    {VantryOverview, "/hosting/tessary-cloud/online-dashboard"},
    {UploadSchema, "/getting-started/setup-a-project/test-in-the-cloud/deploy-replication-server#upload-schema"},
    {PrefabSetup, "/getting-started/setup-a-project/prefab-setup"},
    {SceneSetup, "/getting-started/setup-a-project/scene-setup"},
    {Baking, "/manual/baking-and-code-generation"},
    {Simulators, "/manual/simulation-server"},
    {LocalServers, "/getting-started/setup-a-project/run-local-servers"},
    {MRS, "/manual/simulation-server/multi-room-simulators"},
    {AddBridge, "/getting-started/setup-a-project/scene-setup#id-1.-add-a-tessarybridge"},
    {AddLiveQuery, "/getting-started/setup-a-project/scene-setup#id-2.-add-a-livequery"},
    {Schemas, "/manual/advanced-topics/schema-explained"},
    {RoomsAndWorlds, "/manual/replication-server/rooms-and-worlds"},
    {TessaryBridge, "/manual/components/tessary-bridge"},
    {OnLiveQuerySynced, "/manual/components/tessary-bridge#onlivequerysynced"},
    {CloudService, "/hosting/tessary-cloud"},
    {SimFrame, "/manual/advanced-topics/competitive-games/simulation-frame"},
    {ClientMessages, "/manual/client-connections"},
    {ClientConnectionPrefabs, "/manual/client-connections#clientconnection-objects"},
    {LiveQuery, "/manual/components/tessary-sync"},
    {Authority, "/manual/authority"},
    {InputQueues, "/manual/authority/server-authoritative-setup"},
    {TessarySync, "/manual/components/tessary-sync"},
    {TagQuery, "/manual/components/tessary-tag-query"},
    {SceneTransitioning, "/manual/scenes"},
    {ReleaseNotes, "/support/release-notes"},
    {Parenting, "/manual/parenting-network-entities"},
    {GettingStarted, "/getting-started/setup-a-project"},
    {AutoSimulatorConnection,
     "/manual/simulation-server/client-vs-simulator-logic"
     "#connecting-simulators-automatically-to-rs-autosimulatorconnection-component"},
    {Overview, "/overview"},
    {MaxQueryCount, "/manual/replication-server#maximum-query-count-per-client"},
};

std::string_view PathOf(DocumentationKeys key) {
    // None is not an error: its empty path makes GetDocsUrl return the base URL alone.
    if (key == None) return {};
    for (const Page& page : documentationLinks)
        if (page.key == key) return page.path;
    throw ArgumentException(
        Format("Key {0} not registered. Register it in '{1}.{2}'.", key, "DocumentationLinks", "documentationLinks"),
        "key");
}

// For the slug "2.0", the separator "/v/" gives the host followed by "/v/2.0". Without a version
// the separator is dropped as well, so that a path can follow the host directly.
std::string WithSlug(std::string_view host, std::string_view separator) {
    const std::optional<VersionInfo>& version = RuntimeSettings::Instance().versionInfo;
    return version ? Format("{0}{1}{2}", host, separator, version->docsSlug) : std::string(host);
}

}  // namespace

std::string DocumentationLinks::GetDocsUrl(DocumentationKeys key) {
    // Looked up first, so an unregistered key throws before the base URL is built.
    const std::string_view path = PathOf(key);
    const std::optional<VersionInfo>& version = RuntimeSettings::Instance().versionInfo;
    const bool isUnpublished = version && version->useUnpublishedDocsUrl;
    return (isUnpublished ? GetUnpublishedDocsBaseUrl() : GetDocsBaseUrl()).append(path);
}

std::string DocumentationLinks::GetDocsBaseUrl() { return WithSlug(DocsHost, "/v/"); }
std::string DocumentationLinks::GetUnpublishedDocsBaseUrl() { return WithSlug(UnpublishedDocsHost, "/"); }

// The keys come in the order of the table. None is not among them, because it has no row.
std::vector<DocumentationKeys> DocumentationLinks::ActiveKeys() {
    std::vector<DocumentationKeys> keys;
    for (const Page& page : documentationLinks) keys.push_back(page.key);
    return keys;
}

}  // namespace tessary
