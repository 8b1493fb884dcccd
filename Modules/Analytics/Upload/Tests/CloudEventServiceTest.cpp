#include "Modules/Analytics/Upload/CloudEventService.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Events/EventRecord.h"
#include "Modules/WebRequest/Tests/WebRequestSystem.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <cstdlib>
#include <filesystem>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace
{
/// The statistics of a game, and the server that they go to.
struct CloudEventServiceTest : testing::Test, WebRequestSystem, CloudEventServiceListener
{
    CloudEventServiceTest()
    {
        setenv("HOME", folder.GetPath().c_str(), 1);
        config.defaultKind = kUploadNewLines;
        config.maxNumInGroup = 30;
        config.maxKBytesInGroup = 300;
        config.retryDelays = {10, 30};
        config.newEventsURL = server.GetURL("/events").c_str();
    }
    ~CloudEventServiceTest()
    {
        AnalyticsClock::Continue();
        if (service)
            service->Shutdown();
        WebRequestManager::Get().Shutdown();
    }

    void Start(const char* header = "{}", uint32_t maxEvents = 100)
    {
        service = std::make_unique<CloudEventService>();
        EXPECT_TRUE(service->SetUp("game", 0, this));
        service->BeginQueue(header, maxEvents, 300);
        service->Configure(config);
    }
    /// Posts an event as a script would.
    bool Post(const char* name, uint32_t flags = 0)
    {
        return service->PostEvent({name, core::string("{\"") + name + "\"}", {}, flags});
    }

    /// Every event that has arrived: its name, after that of its request's status. Waits until there are so many.
    std::vector<std::string> WaitForEvents(size_t count)
    {
        for (const double start = GetTimeSinceStartup(); GetTimeSinceStartup() - start < 20;)
        {
            RunFrame();
            const std::lock_guard lock(mutex);
            if (events.size() >= count)
                return std::exchange(events, {});
        }
        const std::lock_guard lock(mutex);
        return events;
    }
    void WaitForRequests(size_t count)
    {
        const auto hasCome = [&]
        {
            const std::lock_guard lock(mutex);
            return requests.size() >= count;
        };
        for (const double start = GetTimeSinceStartup(); !hasCome() && GetTimeSinceStartup() - start < 20;)
            RunFrame();
    }
    size_t CountArchive() const
    {
        size_t count = 0;
        std::error_code error;
        for (std::filesystem::recursive_directory_iterator entry(folder.GetPath(), error), end; entry != end;
             entry.increment(error))
            count += entry->path().parent_path().filename() == "ArchivedEvents";
        return error ? CountArchive() : count; // the service deleted some meanwhile
    }

    /// The dispatcher knows that the server has refused so many attempts.
    void WaitForRefusals(size_t count)
    {
        const std::string wanted = "\"response\":{\"500\":" + std::to_string(count) + "}";
        for (std::atomic<bool> isKnown = false; !isKnown;)
        {
            std::atomic<bool> isAsked = false;
            service->Run(
                [&]
                {
                    JSONWrite parameters;
                    service->WriteStatistics(parameters);
                    core::string text;
                    parameters.OutputToString(text, false);
                    isKnown = std::string_view(text.c_str()).find(wanted) != std::string_view::npos;
                    isAsked = true;
                });
            while (!isAsked)
                RunFrame();
        }
    }

    /// Everything has been sent, and the dispatcher knows.
    void WaitUntilIdle()
    {
        while (CountArchive() > 0)
            RunFrame();
        std::atomic<bool> isIdle = false;
        service->Run([&] { isIdle = true; });
        while (!isIdle)
            RunFrame();
    }

    WebServer::Answer Handle(const WebServer::Request& request)
    {
        const std::lock_guard lock(mutex);
        requests.push_back(request);
        std::istringstream lines(request.body);
        for (std::string line; request.path == "/events" && std::getline(lines, line);)
            if (status == 200 && !line.starts_with("{\"common"))
                events.push_back(line.substr(2, line.size() - 4));
        return {.status = status, .body = answer};
    }

    void OnConfigResponse(uint32_t status) override { configStatus = int(status); }
    bool OnDispatcherStopping() override
    {
        JSONWrite parameters;
        service->WriteStatistics(parameters);
        parameters.OutputToString(statistics, false);
        return false;
    }

    std::mutex mutex;
    int status = 200;
    std::string answer = "{}";
    std::vector<std::string> events;
    std::vector<WebServer::Request> requests;
    core::string statistics;
    std::atomic<int> configStatus{-1};
    WebServer server{[this](const WebServer::Request& request) { return Handle(request); }};
    DispatchConfig config;
    std::unique_ptr<CloudEventService> service;
};
} // namespace

TEST_F(CloudEventServiceTest, EventsGoOutWithAllThatTheServerWantsToKnow)
{
    Start(R"({"sessionid":7})");
    Post("a");
    Post("b", kEventClosesContainer);
    EXPECT_THAT(WaitForEvents(2), ElementsAre("a", "b"));
    Post("c", kEventHighPriority | kEventClosesContainer);
    EXPECT_THAT(WaitForEvents(1), ElementsAre("c"));

    ASSERT_EQ(requests.size(), 2);
    std::string text = requests[0].body;
    for (const char* name :
         {"accept", "content-type", "x-event-count", "x-data-size-info", "x-highest-priority-events",
          "x-expired-session-dropped", "x-data-retry-count", "x-dispacher-states", "x-continuous-request"})
        text += requests[0].headers[name] + " ";
    EXPECT_EQ(text, "{\"common\":{\"sessionid\":7}}\n{\"a\"}\n{\"b\"}\n"
                    "*/* application/json 2 39,27,6,6 0 0 1 1,2,0,6 1 ");
    EXPECT_EQ(requests[0].headers["x-data-block-id"].size(), 32);
    EXPECT_EQ(requests[1].headers["x-highest-priority-events"], "1");

    WaitUntilIdle();
    EXPECT_TRUE(service->Shutdown());
    EXPECT_FALSE(service->Shutdown());
    EXPECT_EQ(CountArchive(), 0);
    EXPECT_THAT(statistics.c_str(),
                testing::HasSubstr(R"("queued_events":3,"queued_event_names":{"a":1,"b":1,"c":1},)"));
    EXPECT_THAT(statistics.c_str(), testing::HasSubstr(R"("dispatched_events":3,"min_dispatched_events":1,)"));
    EXPECT_THAT(statistics.c_str(), testing::HasSubstr(R"("response":{"200":2},)"));
}

TEST_F(CloudEventServiceTest, WhatDoesNotArriveIsSentByTheNextRunOnce)
{
    status = 503;
    Start("{\"evening\":1}", 2);
    for (const char* name : {"1", "2", "3", "4", "5"})
        Post(name);
    WaitForRequests(1);
    service->Shutdown();
    EXPECT_EQ(CountArchive(), 3);
    {
        const std::lock_guard lock(mutex);
        status = 200;
    }

    Start("{\"evening\":2}");
    Post("6", kEventClosesContainer);
    EXPECT_THAT(WaitForEvents(6), ElementsAre("1", "2", "3", "4", "5", "6"));
    WaitUntilIdle();
    service->Shutdown();
    EXPECT_EQ(CountArchive(), 0);
    EXPECT_TRUE(events.empty());
}

TEST_F(CloudEventServiceTest, ItWaitsBetweenAttemptsAndGivesUpOnOldEvents)
{
    constexpr uint64_t kNow = 1700000000000;
    const auto goTo = [&](double seconds, size_t requestCount)
    {
        AnalyticsClock::Stop(kNow + uint64_t(seconds * 1000), seconds);
        service->Update();
        WaitForRefusals(requestCount);
        std::this_thread::sleep_for(std::chrono::milliseconds(50)); // what comes too early is seen by then
        const std::lock_guard lock(mutex);
        return requests.size();
    };
    AnalyticsClock::Stop(kNow, 100);
    status = 500;
    config.archivedSessionExpiryTimeInSec = 1000;
    Start();
    Post("a", kEventClosesContainer);
    EXPECT_EQ(goTo(100, 1), 1);
    EXPECT_EQ(goTo(109, 1), 1);
    EXPECT_EQ(goTo(110, 2), 2);
    EXPECT_EQ(goTo(139, 2), 2);
    EXPECT_EQ(goTo(140, 3), 3);
    EXPECT_EQ(goTo(170, 4), 4) << "the last delay goes on";
    EXPECT_EQ(requests[3].headers["x-data-retry-count"], "4");
    EXPECT_EQ(requests[3].headers["x-data-block-id"], requests[0].headers["x-data-block-id"]);

    EXPECT_EQ(goTo(2000, 4), 4) << "too old";
    WaitUntilIdle();
    Post("c", kEventClosesContainer);
    EXPECT_EQ(goTo(2001, 5), 5);
    EXPECT_EQ(requests[4].headers["x-expired-session-dropped"], "1");
}

TEST_F(CloudEventServiceTest, WhatIsNeverSavedLeavesTheArchiveAlone)
{
    status = 503;
    Start("{}", 1);
    Post("kept");
    WaitForRequests(1);
    Post("lost", kEventNeverSaved); // while the dispatcher waits
    service->Shutdown();
    status = 200;
    Start("{}", 1);
    EXPECT_THAT(WaitForEvents(1), ElementsAre("kept"));
    WaitUntilIdle();
    Post("fleeting", kEventNeverSaved);
    EXPECT_THAT(WaitForEvents(1), ElementsAre("fleeting"));
    EXPECT_TRUE(std::filesystem::exists(folder / "Library")) << "the archive has not gone with it";
    Post("next");
    EXPECT_THAT(WaitForEvents(1), ElementsAre("next"));
    Post("at once", kEventNeverSaved | kEventUploadedAtOnce);
    EXPECT_THAT(WaitForEvents(1), ElementsAre("at once"));
}

TEST_F(CloudEventServiceTest, AServerThatCanNotBeAskedIsAFailedAttempt)
{
    AnalyticsClock::Stop(1700000000000, 100);
    config.newEventsURL = "http://example.org/"; // the project allows no plain http
    Start();
    Post("a", kEventClosesContainer);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    config.newEventsURL = server.GetURL("/events").c_str();
    EXPECT_TRUE(service->Shutdown());
    Start();
    EXPECT_THAT(WaitForEvents(1), ElementsAre("a"));
}

TEST_F(CloudEventServiceTest, OnlyAWholeAnswerReplacesTheConfiguration)
{
    Start();
    const auto ask = [&](int newStatus, const char* newAnswer)
    {
        {
            const std::lock_guard lock(mutex);
            status = newStatus;
            answer = newAnswer;
        }
        configStatus = -1;
        EXPECT_TRUE(service->SendConfigRequest("config", server.GetURL("/config"), "{}\n"));
        while (configStatus < 0)
            RunFrame();
        core::string content;
        service->ReadFile("config", content);
        return std::to_string(configStatus) + " " + content.c_str();
    };
    EXPECT_EQ(ask(404, "lost"), "404 ");
    EXPECT_EQ(ask(200, "first"), "200 first");
    EXPECT_EQ(ask(500, "Sorry"), "500 first");
    EXPECT_EQ(ask(200, ""), "200 first");
    EXPECT_EQ(ask(200, "2"), "200 2");
    EXPECT_EQ(requests[0].headers["quarn-request-type"], "config");
    EXPECT_EQ(requests[0].method, "POST");

    EXPECT_TRUE(service->WriteFile("values", "12345"));
    EXPECT_TRUE(service->WriteFile("values", "1"));
    core::string content;
    EXPECT_TRUE(service->ReadFile("values", content));
    EXPECT_EQ(content, "1");
}

TEST_F(CloudEventServiceTest, RequestsMayEndAtAnyMoment)
{
    struct Listener : CloudWebRequestListener
    {
        void OnTransferFinished(uint32_t, bool) override
        {
            ++count;
            EXPECT_TRUE(isAlive);
        }
        std::atomic<int> count{0};
        std::atomic<bool> isAlive{true};
    };
    for (int i = 0; i < 1000; ++i)
    {
        Listener listener;
        CloudWebRequest request;
        request.SetUrl(server.GetURL("/events"));
        request.SetUploadData("{}");
        ASSERT_TRUE(request.Send(&listener));
        for (int wait = 0; wait < i % 50; ++wait)
            std::this_thread::sleep_for(std::chrono::microseconds(50));
        request.Release();
        listener.isAlive = false;
        EXPECT_LE(listener.count, 1);
    }
}
