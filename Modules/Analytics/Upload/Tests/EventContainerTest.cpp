/*
 * Saves event containers to a temporary folder, loads them back and packs them into uploads,
 * comparing the exact text at each end. Every test runs on the fixture, which stops the clock so
 * that names made from the time can be predicted. Write puts hand-made files where Load will look,
 * Read shows what Save left, and Describe flattens a container into one string. The upload tests
 * skip the disk: Make builds a container in memory, and EventUpload draws events from it.
 */
#include "Modules/Analytics/Upload/EventContainer.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Upload/EventUpload.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace
{
struct EventContainerTest : testing::Test, TemporaryFileSystem
{
    // The clock is shared by the whole program, so the destructor has to let it run again for
    // later tests.
    EventContainerTest() { AnalyticsClock::Stop(1700000000123, 5); }
    ~EventContainerTest() { AnalyticsClock::Continue(); }

    std::string Read(const std::string& name) const
    {
        // A file that does not exist reads as an empty string, just like an empty one.
        std::ifstream file(m_Folder.c_str() + ("/" + name));
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void Write(const std::string& name, const std::string& text) const
    {
        const std::filesystem::path path = m_Folder.c_str() + ("/" + name);
        // An ofstream makes no folders, so the container's folder has to exist first.
        std::filesystem::create_directories(path.parent_path());
        // The stream is a temporary: it closes at the end of the statement, so a Load that follows
        // sees the whole text.
        std::ofstream(path) << text;
    }
    static EventContainer Make(std::initializer_list<const char*> lines, const char* groupKey = "2",
                               const char* header = R"({"sessionid":1})")
    {
        EventContainer container("", header, groupKey);
        for (const char* line : lines)
            container.AddEvent(line, 0);
        container.MakeName();
        return container;
    }
    static std::string Describe(const EventContainer& container)
    {
        // Nothing stands between priority and text: an event {2} of priority 9 becomes " 9{2}".
        std::string text = std::string(container.GetSessionHeader().c_str()) + " " + container.GetGroupKey().c_str();
        for (const EventContainer::Event& event : container.GetEvents())
            text += " " + std::to_string(event.priority) + event.text.c_str();
        return text;
    }
};
} // namespace

TEST_F(EventContainerTest, FilesHaveTheFormOfEarlierRuns)
{
    EventContainer container(m_Folder, "{H}", "2(8)|http://x");
    container.AddEvent("{1}", 0);
    container.AddEvent("{2}", 9);
    ASSERT_TRUE(container.Save());
    const std::string name = container.GetName().c_str();
    EXPECT_EQ(name.substr(0, 10), "1700000000");
    EXPECT_EQ(GetContainerSeconds(name), 1700000000);
    // 15 digits, a dot and 8 hexadecimal digits. The first ten digits are the seconds of the
    // stopped clock.
    EXPECT_EQ(name.size(), 15 + 1 + 8);
    // Priority 0 is written without a prefix, any other in parentheses before the event.
    EXPECT_EQ(Read(name + "/e"), "(s)|{H}\n(g)|2(8)|http://x\n{1}\n(9){2}\n");
    // The header, the group key and the number of events, 2, also have files of their own.
    EXPECT_EQ(Read(name + "/s") + Read(name + "/g") + Read(name + "/c"), "{H}2(8)|http://x2");

    // The second save goes to the same name, and loading gives three events, so those saved before
    // are not doubled.
    container.AddEvent("{3}", 0);
    container.SetSentCount(5);
    ASSERT_TRUE(container.Save());
    EventContainer loaded;
    ASSERT_TRUE(loaded.Load(m_Folder, name));
    EXPECT_EQ(Describe(loaded), "{H} 2(8)|http://x 0{1} 9{2} 0{3}");
    EXPECT_EQ(loaded.GetPriorities(), 9);
    EXPECT_EQ(loaded.GetSentCount(), 5);

    MarkContainerDelivered(m_Folder, name);
    EXPECT_TRUE(IsContainerDelivered(m_Folder, name));
    EXPECT_EQ(GetContainerNameHash("170000000000042.0a1b2c3d"), 0x0A1B2C3D);
    // Without a dot and digits after it the hash is 0.
    EXPECT_EQ(GetContainerNameHash("17"), 0);
}

TEST_F(EventContainerTest, StrangeLinesAreKept)
{
    const std::string longest(5000, 'x'); // longer than what is read at once
    // A prefix counts only if it is a closed number: "(12{a}" and "(x){b}" stay whole with
    // priority 0, while "(7)" is an empty event of priority 7. The last line has no line break and
    // is dropped.
    Write("7.1/e", "(12{a}\n(x){b}\n(7)\n\n" + longest + "\nunfinished");
    EventContainer container;
    ASSERT_TRUE(container.Load(m_Folder, "7.1"));
    EXPECT_EQ(Describe(container), "  0(12{a} 0(x){b} 7 0" + longest);

    Write("8.1/e", "");
    EXPECT_FALSE(container.Load(m_Folder, "8.1"));
    EXPECT_FALSE(container.Load(m_Folder, "9.1"));
    Write("8.1/s", "{H}"); // a header alone is something
    EXPECT_TRUE(container.Load(m_Folder, "8.1"));
}

TEST_F(EventContainerTest, UploadsHaveOneOfThreeForms)
{
    // Groups 2 and 0 send lines, 1 and 7 one object with a header, and 3 a single bare event. A
    // key with a bar carries its own address after it.
    struct Case
    {
        const char* groupKey;
        const char* body;
        const char* sizeInfo;
        const char* url;
    };
    // The sizes are the whole body, then each line with its line break: 27 + 8 + 9 = 44.
    const Case cases[] = {
        {"2", "{\"common\":{\"sessionid\":1}}\n{\"a\":1}\n{\"b\":22}\n", "44,27,8,9", "new"},
        {"1", R"({"header":{"sessionid":1},"events":{"a":1},{"b":22}})", "", "old"},
        {"3", R"({"a":1})", "", "new"},
        {"0(8)|there", "{\"common\":{\"sessionid\":1}}\n{\"a\":1}\n{\"b\":22}\n", "44,27,8,9", "there"},
        {"7", R"({"header":{"sessionid":1},"events":{"a":1},{"b":22}})", "", "old"},
    };
    DispatchConfig config;
    config.maxNumInGroup = 10;
    config.eventsURL = "old";
    config.newEventsURL = "new";
    for (const Case& expected : cases)
    {
        SCOPED_TRACE(expected.groupKey);
        EventContainer container = Make({R"({"a":1})", R"({"b":22})"}, expected.groupKey);
        EventUpload upload(config);
        ASSERT_TRUE(upload.HasRoom() && upload.Fits(container));
        // Group 3 takes one of the two events, so the container is not used up and TakeFrom
        // answers false.
        EXPECT_EQ(upload.TakeFrom(container), expected.groupKey[0] != '3');
        upload.Finish();
        EXPECT_EQ(upload.body, expected.body);
        EXPECT_EQ(upload.sizeInfo, expected.sizeInfo);
        EXPECT_EQ(upload.url, expected.url);
    }
}

TEST_F(EventContainerTest, UploadsTakeWhatFits)
{
    DispatchConfig config;
    config.maxNumInGroup = 3;
    config.maxKBytesInGroup = 1;
    const auto take = [&](EventContainer& container)
    {
        EventUpload upload(config);
        while (upload.HasRoom() && upload.Fits(container) && !upload.TakeFrom(container))
        {
        }
        return std::to_string(upload.eventCount) + " " + std::to_string(upload.badLineCount) + " " +
               std::to_string(upload.end) + " " + std::to_string(container.GetSentCount());
    };
    const std::string big = "{" + std::string(1500, ' ') + "}", half = "{" + std::string(600, ' ') + "}";
    EventContainer many = Make({"{1}", "bad", "", "{2}", "{3}", "{4}", "{5} "});
    // Three events fill the upload. The two lines between them that are no objects count as bad
    // but also as sent, which makes 5.
    EXPECT_EQ(take(many), "3 2 3 5");
    // The space after {5} makes it a bad line, since it does not end with a brace.
    EXPECT_EQ(take(many), "1 1 0 7");
    EventContainer large = Make({half.c_str(), half.c_str(), big.c_str()});
    // Each half has 602 characters, so two of them exceed the 1024 bytes of one upload.
    EXPECT_EQ(take(large), "1 0 9 1");
    EXPECT_EQ(take(large), "1 0 9 2");
    EXPECT_EQ(take(large), "1 0 0 3") << "the first one goes, however long it is";

    // Events of another session, or for another place, wait for the next upload
    EventContainer first = Make({"{1}"}), session = Make({"{1}"}, "2", "{}"), group = Make({"{1}"}, "2|x");
    EventUpload upload(config);
    EXPECT_TRUE(upload.Fits(first) && upload.TakeFrom(first));
    EXPECT_FALSE(upload.Fits(session));
    EXPECT_EQ(upload.end, kUploadEndsWithSession);
    // Opened again by hand, so that the next refusal shows its own reason.
    upload.end = kUploadIsOpen;
    EXPECT_FALSE(upload.Fits(group));
    EXPECT_EQ(upload.end, kUploadEndsWithGroup);
}
