/*
 * Checks two kinds of objects that report neglect when they are destroyed: errors that nobody
 * looked at, and services that nobody disposed. Both write their report to the log from the
 * destructor, so the tests control the moment of destruction and then read the console entries of
 * the fixture. A scripted clock decides how old an error appears to be. Further tests cover the
 * text of errors and their comparison with codes.
 */
#include "foundation/log/error_value.h"

#include <gmock/gmock.h>

#include "foundation/log/disposal.h"
#include "tests/support/log_fixture.h"

namespace tessary {

TESSARY_ENUM(StorageProblem, uint8_t, NotFound = 0, Conflict = 1)

namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using StorageError = TypedTessaryError<StorageProblem>;

class ErrorValueTest : public LogFixture {
protected:
    ErrorValueTest() { StartedLogger("Test"); }
    // Gives an empty text when nothing was logged, as back() on an empty container is undefined.
    std::string LastEntry() const { return console.empty() ? "" : console.back().text; }
};

TEST_F(ErrorValueTest, AnUnobservedErrorIsLogged) {
    struct Case {
        double age;
        std::string lead;
    };
    // Ages in seconds. A clock that went back and an age of 2.9 give no time at all, 3.5 is
    // rounded to 4 seconds, and 150 seconds are 2.5 minutes, rounded to 3.
    const Case cases[] = {{-3600, "An unhandled error occurred:\n"},
                          {2.9, "An unhandled error occurred:\n"},
                          {3.5, "An unhandled error occurred 4 seconds ago (at 12:20:30):\n"},
                          {150, "An unhandled error occurred 3 minutes ago (at 12:20:30):\n"}};
    for (const Case& expected : cases) {
        auto error =
            std::make_unique<StorageError>(StorageProblem::Conflict, "Key taken.", Error::StorageOperationError);
        const DateTime createdAt = clock.now;
        clock.now += std::chrono::duration_cast<TimeSpan>(std::chrono::duration<double>(expected.age));
        // The destructor writes the entry, so the clock must have been moved before this.
        error.reset();
        // Puts the clock back, so that the error of the next case is created at 12:20:30 again.
        clock.now = createdAt;
        EXPECT_THAT(LastEntry(), HasSubstr("TessaryError: " + expected.lead + "Conflict: Key taken. \tlogId=Storage"));
    }
}

TEST_F(ErrorValueTest, AnObservedErrorIsNotLogged) {
    // Each function looks at the error in one way, and any one of these ways must be enough to
    // keep it out of the log.
    void (*const looks[])(const StorageError&) = {
        [](const StorageError& error) { error.Ignore(); },
        [](const StorageError& error) { EXPECT_EQ(error.Message(), "text"); },
        [](const StorageError& error) { EXPECT_EQ(error.Type(), StorageProblem::NotFound); },
        [](const StorageError& error) { EXPECT_TRUE(error == StorageProblem::NotFound); },
        [](const StorageError& error) { EXPECT_EQ(error.ToString(), "NotFound: text"); },
        [](const StorageError& error) { EXPECT_THROW(error.Throw(), Exception); }};
    // The temporary error is destroyed at the end of this statement, after the look; a report
    // would be in the console by then.
    for (const auto& look : looks) look(StorageError(StorageProblem::NotFound, "text", Error::StorageOperationError));
    TessaryError(Error::UnobservedError, true);
    EXPECT_THAT(console, IsEmpty());
}

TEST_F(ErrorValueTest, TheTextBeginsWithTheCode) {
    // Without a message the text of the code is used, whereas an explicitly empty message leaves
    // just the name.
    EXPECT_EQ(TessaryError(Error::ParnelSocketException).ToString(), "TessaryError: Socket exception.");
    EXPECT_EQ(TessaryError("", Error::ParnelSocketException).ToString(), "TessaryError");
    EXPECT_EQ(StorageError(StorageProblem::Conflict, Error::CodeGenError).ToString(), "Conflict");
}

TEST_F(ErrorValueTest, NoErrorEqualsNoCode) {
    std::shared_ptr<StorageError> error;
    // A null pointer is compared without being dereferenced and differs from the code.
    EXPECT_FALSE(error == StorageProblem::NotFound);
    EXPECT_TRUE(error != StorageProblem::NotFound);
    error = std::make_shared<StorageError>(StorageProblem::NotFound, Error::StorageOperationError);
    EXPECT_TRUE(error == StorageProblem::NotFound);
}

// A disposable object that uses the tracker as its owner should: the destructor asks OnFinalized,
// which calls Dispose if that has not happened, and warns of a leak when it returns false. An
// exception from that late Dispose is logged and does not leave the destructor.
class Service {
public:
    Service(Logger logger, bool fails) : logger_(std::move(logger)), fails_(fails) {}
    ~Service() {
        if (!disposal_.OnFinalized(*this))
            logger_.Warning(Warning::RuntimeCloudGameServicesResourceLeak,
                            disposal_.GetResourceLeakWarningMessage<Service>());
    }
    void Dispose() {
        // True from the second call on, which makes repeated disposal harmless.
        if (disposal_.OnDisposed()) return;
        // Counted before the possible exception, so a failing disposal counts too.
        ++disposals;
        if (fails_) throw InvalidOperationException("busy");
    }
    static inline int disposals = 0;

private:
    Logger logger_;
    bool fails_;
    DisposalTracker disposal_;
};

TEST_F(ErrorValueTest, ForgottenObjectIsDisposedAndReported) {
    const Logger logger = StartedLogger("Owner");
    // The counter is shared by all services, so it has to start from zero here.
    Service::disposals = 0;
    {
        Service service(logger, false);
        service.Dispose();
        service.Dispose();
    }
    EXPECT_EQ(Service::disposals, 1);
    EXPECT_THAT(console, IsEmpty());

    // The context must be set before the service is made, and is cleared afterwards because it
    // outlives the object.
    DisposalTracker::SetCurrentInitializationContext("loading the world");
    { Service forgotten(logger, true); }
    DisposalTracker::SetCurrentInitializationContext("");
    EXPECT_EQ(Service::disposals, 2);
    // The failed disposal is reported first, then the leak itself.
    ASSERT_EQ(console.size(), 2u);
    EXPECT_THAT(console[0].text,
                HasSubstr("An exception occurred while finalizing Service which had not been disposed. "
                          "\tInitializationContext=loading the world"));
    EXPECT_THAT(console[0].text, HasSubstr("Exception=InvalidOperationException: busy"));
    EXPECT_THAT(console[1].text,
                HasSubstr("Owner: Finalizer ~Service executed without Dispose having been called. This is a potential "
                          "resource leak.\nInitialization Context: loading the world\nInitialization Stack Trace: "
                          "<Stack trace available only in debug mode>"));
}

}  // namespace
}  // namespace tessary
