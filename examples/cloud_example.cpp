// The cloud in sixty lines: log in, store an object, load it back, open a lobby. Start cloud-server first.

#include <map>
#include <thread>

#include "cloud/cloud_service.h"
#include "cloud/game_services.h"
#include "cloud/services/cloud_rooms.h"
#include "cloud/services/lobbies/lobbies_service.h"
#include "cloud/services/lobbies/lobby_session.h"
#include "cloud/services/storage/cloud_storage.h"
#include "foundation/output.h"
#include "foundation/program.h"
#include "foundation/tasks/main_thread.h"
#include "game_schema/definition.h"
#include "toolkit/project_settings.h"

using namespace tessary;

struct Diary {
    int32_t visits = 0;
    void DescribeJson(JsonRecord& json) { json("visits", visits); }
};

Task<> Visit(CloudService& cloud) {
    Say("waiting for the cloud at {0}", cloud.Settings().playApiEndpoint);
    co_await cloud.WaitForCloudServiceLoginAsync();
    Say("logged in as the guest {0}", cloud.AuthClient().UserId());

    // Storage operations do not throw. They return an object with the result or the error. At first there is no diary.
    CloudStorage& storage = cloud.GameServices().CloudStorage();
    const StorageObjectId id("diary", 1);
    const auto before = co_await storage.LoadObjectAsync<Diary>(id);
    if (before.HasFailed() && *before.Error() != StorageErrorType::ObjectNotFound) before.Error()->Throw();
    const Diary diary{before.Result().visits + 1};
    const auto save = co_await storage.SaveObjectAsync(id, diary);
    if (save.HasFailed()) save.Error()->Throw();
    const auto after = co_await storage.LoadObjectAsync<Diary>(id);
    if (after.HasFailed()) after.Error()->Throw();
    Say("stored and loaded back: this is visit {0}", after.Result().visits);

    // The members of a stored record or map are its items. This adds one and keeps the others.
    const std::map<std::string, std::string> note{{"weather", "rain"}};
    const auto addition = co_await storage.SaveItemsAsync(id, note);
    if (addition.HasFailed()) addition.Error()->Throw();

    // The other services return tasks, which throw after a failure.
    const CreateLobbyOptions options{.Region = "local", .Tag = "example", .MaxPlayers = 4};
    const auto lobby = co_await cloud.Rooms().LobbyService().CreateLobbyAsync(options);
    Say("opened the lobby {0} for {1} players", lobby->LobbyData().Id, lobby->LobbyData().MaxPlayers);
    co_await lobby->LeaveLobbyAsync();
}

int main() {
    return Program("Logs in, stores an object, loads it back and opens a lobby.").Run([] {
        const ProjectSettings settings(game_schema::definition);
        const auto cloud = CloudService::ForClient(&settings.Get(), {}, /*autoLoginAsGuest*/ true);
        const Task<> visit = Visit(*cloud);
        while (!visit.IsCompleted()) {  // in a game, the engine drains the queue once a frame
            MainThreadQueue::Instance().Drain();
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        visit.Result();  // throws the exception of the task
        return 0;
    });
}
