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

    /// Connected, and logged in as a guest. It is kept, and disposed at the end.
    std::shared_ptr<CloudService> NewPlayer();
    /// Just made, and not kept.
    std::shared_ptr<CloudService> NewClient(bool autoLoginAsGuest = false, std::string uniqueId = {}) const;

    /// Lets the sockets work, updates the server and drains the queue. A test with an engine puts its frame in
    /// eachFrame.
    void Frame();
    std::function<void()> eachFrame;
    /// Frames, until whatever was on its way has arrived.
    void Settle();
    /// Frames until it holds; the clock stands still. Throws after a long real time.
    void RunUntil(const std::function<bool()>& holds);
    /// Settles, moves the clock in one leap, and settles again.
    void Advance(TimeSpan span);
    /// Moves the clock in steps until it holds, and tells how far. Throws when that is further than the limit.
    TimeSpan AdvanceUntil(const std::function<bool()>& holds, TimeSpan limit = std::chrono::seconds(60),
                          TimeSpan step = std::chrono::milliseconds(250));

    /// The result of the task, or what it throws.
    template <class T>
    T Await(const Task<T>& task) {
        RunUntil([&] { return task.IsCompleted(); });
        return task.Result();
    }
    /// The response of a call in its callback form: Call<Rooms>([&](auto done) { rooms.Fetch(done); }).
    template <class T>
    RequestResponse<T> Call(const std::function<void(RequestCallback<T>)>& start) {
        const WaitForRequestResponse<T> wait(start);
        RunUntil([&] { return wait.IsDone(); });
        return wait.Response();
    }
    /// A request of any shape with the player's session, past the throttle.
    TextResponse Ask(CloudService& player, std::string method, std::string path, std::string body = {});

    /// Like a kill: no client hears a word. The next start has the same ports and accounts.
    void StopServer();
    void StartServer();

    struct SeenRequest {
        std::string method, target, body, userId;
        bool isOverSocket;
    };
    /// What has reached the server, of the paths that begin so.
    std::vector<SeenRequest> Requests(std::string_view path = {}) const;

    /// All lines, of clients and server: "Warning RuntimeResponseFailed Response failed path=/rooms ...".
    std::string LogText() const;
    size_t CountInLog(std::string_view text) const;
    void ClearLog();

    const std::shared_ptr<SettableClock> clock;
    const std::filesystem::path folder;         ///< holds the server's data and the device's
    local::CloudServerSettings serverSettings;  ///< for the next start
    std::unique_ptr<local::CloudServer> server;
    RuntimeSettings settings;  ///< lead to the server; they are the preloaded ones unless there are others

private:
    struct Private;
    const std::unique_ptr<Private> private_;
};

}  // namespace tessary
