/*
 * Tells the engine which members of the runtime settings and of their nested structs it can reach,
 * and under which names, and ties the asset's enabling to RuntimeSettings. The nested structs are
 * described through specializations of DescriptionOf, the asset through its own Class(). A
 * specialization must be declared before a use that would instantiate the primary template, so
 * they stand ahead of the descriptions with fields of these types.
 */
#include "toolkit/runtime_settings_asset.h"

#include "engine/describe.h"

namespace tessary::engine {

// The string is the name the engine knows a field by, and the template argument picks the member.
// Renaming a member in C++ therefore leaves the described name alone as long as the string stays.
template <>
struct DescriptionOf<tessary::VersionInfo> {
    static const ClassInfo& Get() {
        using tessary::VersionInfo;
        static const ClassInfo info = Describe<VersionInfo>("Tessary.VersionInfo")
                                          .Field<&VersionInfo::sdk>("sdk")
                                          .Field<&VersionInfo::sdkRevisionHash>("sdkRevisionHash")
                                          .Field<&VersionInfo::engine>("engine")
                                          .Field<&VersionInfo::docsSlug>("docsSlug")
                                          .Field<&VersionInfo::useUnpublishedDocsUrl>("useUnpublishedDocsUrl");
        return info;
    }
};

template <>
struct DescriptionOf<tessary::ThreadResumerSettings> {
    static const ClassInfo& Get() {
        using Settings = tessary::ThreadResumerSettings;
        // Built on the first call and shared afterwards. C++ makes this initialization
        // thread-safe, and the returned reference stays good until the program's statics are
        // destroyed.
        static const ClassInfo info = Describe<Settings>("Tessary.ThreadResumerSettings")
                                          .Field<&Settings::Enabled>("Enabled")
                                          .Field<&Settings::SearchIntervalMs>("SearchIntervalMs")
                                          .Field<&Settings::LongSearchWarnThresholdMs>("LongSearchWarnThresholdMs")
                                          .Field<&Settings::WarnOnSuspension>("WarnOnSuspension");
        return info;
    }
};

// Its one field is itself a described struct, so this has to stay below the specialization for
// ThreadResumerSettings.
template <>
struct DescriptionOf<tessary::AdvancedSettings> {
    static const ClassInfo& Get() {
        static const ClassInfo info = Describe<tessary::AdvancedSettings>("Tessary.AdvancedSettings")
                                          .Field<&tessary::AdvancedSettings::ThreadResumer>("ThreadResumer");
        return info;
    }
};

template <>
struct DescriptionOf<tessary::SchemaAsset> {
    static const ClassInfo& Get() {
        static const ClassInfo info = Describe<tessary::SchemaAsset>("Tessary.SchemaAsset")
                                          .Field<&tessary::SchemaAsset::raw>("raw")
                                          .Field<&tessary::SchemaAsset::identifier>("identifier")
                                          .Field<&tessary::SchemaAsset::SchemaDefinition>("SchemaDefinition");
        return info;
    }
};

}  // namespace tessary::engine

namespace tessary {

const engine::ClassInfo& RuntimeSettingsAsset::Class() {
    using namespace engine;
    using Settings = RuntimeSettingsAsset;
    // Asset is the one base named to Describe. The class declares no data of its own, so the
    // members inherited from RuntimeSettings are listed here as if they were the asset's.
    // FormerName applies to the field just before it: "localPort" belongs to localWorldUDPPort,
    // "roomsPort" to apiPort and "allowLocal" to localDevelopmentMode. A field inserted between
    // such a pair would take over the old name, and data stored under that name would reach the
    // wrong member.
    static const ClassInfo info = Describe<Settings, Asset>("Tessary.RuntimeSettings")
                                      .Field<&Settings::schemaID>("schemaID")
                                      .Field<&Settings::versionInfo>("versionInfo")
                                      .Field<&Settings::runtimeKey>("runtimeKey")
                                      .Field<&Settings::simulatorSlug>("simulatorSlug")
                                      .Field<&Settings::localHost>("localHost")
                                      .Field<&Settings::localWorldUDPPort>("localWorldUDPPort")
                                      .FormerName("localPort")
                                      .Field<&Settings::localWorldWebPort>("localWorldWebPort")
                                      .Field<&Settings::remoteWebPort>("remoteWebPort")
                                      .Field<&Settings::localRoomsUDPPort>("localRoomsUDPPort")
                                      .Field<&Settings::localRoomsWebPort>("localRoomsWebPort")
                                      .Field<&Settings::apiPort>("apiPort")
                                      .FormerName("roomsPort")
                                      .Field<&Settings::worldsAPIPort>("worldsAPIPort")
                                      .Field<&Settings::localHttpServerHost>("localHttpServerHost")
                                      .Field<&Settings::localHttpServerPort>("localHttpServerPort")
                                      .Field<&Settings::localDevelopmentMode>("localDevelopmentMode")
                                      .FormerName("allowLocal")
                                      .Field<&Settings::useDebugStreams>("useDebugStreams")
                                      .Field<&Settings::organizationID>("organizationID")
                                      .Field<&Settings::projectID>("projectID")
                                      .Field<&Settings::projectName>("projectName")
                                      .Field<&Settings::transportType>("transportType")
                                      .Field<&Settings::transportConfiguration>("transportConfiguration")
                                      .Field<&Settings::advancedSettings>("advancedSettings")
                                      .Field<&Settings::playApiEndpoint>("playApiEndpoint")
                                      .Field<&Settings::schemas>("schemas")
                                      .Field<&Settings::extraSchemas>("extraSchemas")
                                      .Field<&Settings::defaultTransportMode>("defaultTransportMode")
                                      .Field<&Settings::defaultTransportModeMigrated>("defaultTransportModeMigrated");
    return info;
}

void RuntimeSettingsAsset::OnEnabled() {
    // OnEnable returns false when this asset is not to serve as the settings. DestroyNow has to
    // remain the last statement, because the object must not be used after it.
    if (!RuntimeSettings::OnEnable()) engine::DestroyNow(*this);
}

}  // namespace tessary
