#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "cloud/cloud_service.h"
#include "local/cloud/cloud_server.h"
#include "local/harness/settable_clock.h"

namespace tessary {

/// A local cloud server and the set-up for its clients, with real sockets and separate device data. Time advances only
/// when the test advances it. Create only one at a time, because it replaces the preferences and the clock of the
/// main-thread queue.
class TestCloud {
public:
    TestCloud();
    ~TestCloud();

    /// Returns a client that is connected and logged in as a guest. The TestCloud keeps it and disposes it at the end.
    std::shared_ptr<CloudService> NewPlayer();
    /// Returns a new client, which the caller owns.
    std::shared_ptr<CloudService> NewClient(bool autoLoginAsGuest = false, std::string uniqueId = {}) const;

    /// Runs the sockets, updates the server and drains the queue. A test with an engine runs its frame in eachFrame.
    void Frame();
    std::function<void()> eachFrame;
    /// Runs frames until all sent data has arrived.
    void Settle();
    /// Runs frames until the condition holds, without advancing the clock. Throws after a long real time.
    void RunUntil(const std::function<bool()>& holds);
    /// Calls Settle, advances the clock in one step, and calls Settle again.
    void Advance(TimeSpan span);
    /// Advances the clock in steps until the condition holds, and returns by how much. Throws beyond the limit.
    TimeSpan AdvanceUntil(const std::function<bool()>& holds, TimeSpan limit = std::chrono::seconds(60),
                          TimeSpan step = std::chrono::milliseconds(250));

    /// Waits for a task. Returns its result or throws its exception.
    template <class T>
    T Await(const Task<T>& task) {
        RunUntil([&] { return task.IsCompleted(); });
        return task.Result();
    }
    /// Returns the response of a function with a callback: Call<Rooms>([&](auto done) { rooms.Fetch(done); }).
    template <class T>
    RequestResponse<T> Call(const std::function<void(RequestCallback<T>)>& start) {
        const WaitForRequestResponse<T> wait(start);
        RunUntil([&] { return wait.IsDone(); });
        return wait.Response();
    }
    /// Sends any request with the player's session, bypassing the throttle.
    TextResponse Ask(CloudService& player, std::string method, std::string path, std::string body = {});

    /// Stops the server without notifying any client, like a kill. The next start uses the same ports and accounts.
    void StopServer();
    void StartServer();

    struct SeenRequest {
        std::string method, target, body, userId;
        bool isOverSocket;
    };
    /// Returns the requests that the server has received whose paths begin with `path`.
    std::vector<SeenRequest> Requests(std::string_view path = {}) const;

    /// Returns all log lines of clients and server, such as
    /// "Warning RuntimeResponseFailed Response failed path=/rooms ...".
    std::string LogText() const;
    size_t CountInLog(std::string_view text) const;
    void ClearLog();

    const std::shared_ptr<SettableClock> clock;
    const std::filesystem::path folder;         ///< contains the data of the server and of the device
    local::CloudServerSettings serverSettings;  ///< used by the next start
    std::unique_ptr<local::CloudServer> server;
    RuntimeSettings settings;  ///< contain the server's address; used as the preloaded settings unless there are others

private:
    struct Private;
    const std::unique_ptr<Private> private_;
};

}  // namespace tessary
