/*
 * Tests the cluster at three levels: the bytes on the wire, the state written and read back, and
 * two whole games side by side. Peer plays the slave by hand, which pins the layout of the header
 * instead of merely showing that two ends of the same code agree. The tests of the master listen
 * on port "*" and ask for the port they got, so they don't depend on a fixed one being free.
 */
#include "Modules/ClusterNetwork/ClusterSocket.h"
#include "Modules/ClusterNetwork/ClusterState.h"

#include "Runtime/Input/InputManager.h"
#include "Runtime/Math/XorshiftRandom.h"
#include "TestFolders.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/GameObjectSystem.h"

#include <gmock/gmock.h>

#include <regex>
#include <thread>
#include <unistd.h>

using testing::ElementsAre;

namespace
{
/// The other end of a connection. It speaks the protocol byte by byte.
struct Peer
{
    explicit Peer(int port) : stream(Socket::Connect("127.0.0.1", uint16_t(port), 5000), true) {}

    std::vector<int> Read(size_t count)
    {
        std::vector<uint8_t> bytes(count);
        EXPECT_TRUE(stream.RecvAll(bytes.data(), count, 5000));
        return {bytes.begin(), bytes.end()};
    }
    void Write(std::vector<uint8_t> bytes) { stream.SendAll(bytes.data(), bytes.size()); }

    SocketStream stream;
};
} // namespace

TEST(ClusterSocketTest, TheMasterSpeaksAndAllAnswer)
{
    MasterSocket master("127.0.0.1:*");
    // Each thread fills its own entry, and the entries are compared after the threads have been
    // joined, so they need no lock.
    std::vector<int> received[2];
    std::vector<std::thread> slaves;
    for (std::vector<int>& bytes : received)
        slaves.emplace_back(
            [&]
            {
                Peer peer(master.GetPort());
                // Start has no payload: the 8 bytes are the header alone.
                bytes = peer.Read(8);
                // The master numbers slaves by arrival, which differs from run to run. The thread
                // must answer with the number it was given.
                const auto id = uint8_t(bytes[0]);
                // Number, type Ack, sequence 1, initial, then two bytes each for the size and the
                // reserved field.
                peer.Write({id, 2, 1, 'A', 0, 0, 0, 0});
                // 8 bytes of header and 3 of "abc".
                const std::vector<int> data = peer.Read(11);
                bytes.insert(bytes.end(), data.begin(), data.end());
                // The sequence is 2 now because the master has called NextSequence between its two
                // messages.
                peer.Write({id, 2, 2, 'A', 0, 0, 0, 0});
            });
    EXPECT_EQ(master.AcceptSlaves(2), 2);
    EXPECT_TRUE(master.SendMessage(ClusterMessageType::Start));
    master.WaitForAcks(5000);
    master.NextSequence();
    EXPECT_TRUE(master.SendMessage(ClusterMessageType::Data, "abc", 3));
    master.WaitForAcks(5000);
    for (std::thread& slave : slaves)
        slave.join();
    for (const std::vector<int>& bytes : received)
        EXPECT_THAT(bytes, ElementsAre(testing::AnyOf(1, 2), 1, 1, 'S', 0, 0, 0, 0, bytes[0], 3, 2, 'D', 3, 0, 0, 0,
                                       'a', 'b', 'c'));
    // The matcher accepts 1 or 2 for either slave, so this makes sure that they didn't get the
    // same number.
    EXPECT_NE(received[0][0], received[1][0]);
}

TEST(ClusterSocketTest, TheGameEndsWithWhoeverIsLost)
{
    const auto play = [](std::vector<uint8_t> answer)
    {
        // EXPECT_EXIT runs this in a process of its own and searches its standard error.
        dup2(STDERR_FILENO, STDOUT_FILENO); // where the log goes
        MasterSocket master("127.0.0.1:*");
        Peer peer(master.GetPort());
        // The answer is sent before the master accepts the connection. It waits in the socket's
        // buffer until WaitForAcks reads it.
        peer.Write(std::move(answer));
        // With an empty answer, the master finds the end of the stream where it expects a header.
        peer.stream.Shutdown();
        master.AcceptSlaves(1);
        master.WaitForAcks(5000);
        // Reached only after a correct Ack. The size is one more than the header can express, and
        // the check comes before the payload is touched, so null will do.
        master.SendMessage(ClusterMessageType::Data, nullptr, 65536);
    };
    const auto end = testing::ExitedWithCode(EXIT_FAILURE);
    EXPECT_EXIT(play({}), end, "Failed to read ack slave 0");
    // AcceptSlaves has set the sequence to 1. Each of the next three answers has a single wrong
    // field, so that just the check in question can end the game.
    EXPECT_EXIT(play({1, 2, 9, 'A', 0, 0, 0, 0}), end, "sequence value from Slave 0 Expected:1 Got:9");
    EXPECT_EXIT(play({3, 2, 1, 'A', 0, 0, 0, 0}), end, "destinationID value from Slave 0 Expected:1 Got:3");
    EXPECT_EXIT(play({1, 3, 1, 'A', 0, 0, 0, 0}), end, "Received unexpected message 3");
    EXPECT_EXIT(play({1, 2, 1, 'A', 0, 0, 0, 0}), end, "65536 bytes");
}

TEST(ClusterSocketTest, AddressesAreChecked)
{
    // The comparison at the end also shows that the two valid addresses logged nothing.
    CapturedLog log;
    EXPECT_EQ(ParseClusterAddress("10.0.0.1:7000")->port, 7000);
    EXPECT_EQ(ParseClusterAddress("10.0.0.1:*")->port, 0);
    EXPECT_FALSE(ParseClusterAddress("10.0.0.1"));
    // Host names are not looked up: letters are refused like any other character outside the list.
    EXPECT_FALSE(ParseClusterAddress("localhost:7000"));
    EXPECT_FALSE(ParseClusterAddress("10.0.0.1:70a"));
    EXPECT_EQ(log.GetText(), "[CR]: Invalid IP format\n[CR]: Invalid IP or Port\n[CR]: Invalid IP or Port\n");
}

struct ClusterStateTest : testing::Test, GameObjectSystem
{
};

TEST_F(ClusterStateTest, AShortStateChangesNothing)
{
    InputManager& input = *MakeObject<InputManager>();
    SetManagerPtrInContext(kInputManager, &input);
    input.SetMousePosition({1, 2});
    GetGlobalRandom().SetSeed(5);
    dynamic_array<uint8_t> state;
    // The snapshot holds the position (1, 2) and the seed 5. The live values then change, so that
    // a restored value can be told from one that was read.
    WriteClusterState(kClusterFrame, state);
    input.SetMousePosition({3, 4});
    GetGlobalRandom().SetSeed(6);
    // Only the last byte is missing, so the random numbers at the front have already been
    // overwritten when the reading fails. The old values can return only by being put back.
    EXPECT_FALSE(ReadClusterState(kClusterFrame, {state.data(), state.size() - 1}));
    EXPECT_EQ(input.GetMousePosition(), Vector2f(3, 4));
    EXPECT_EQ(GetGlobalRandom().GetSeed(), 6u);
    EXPECT_TRUE(ReadClusterState(kClusterFrame, state));
    EXPECT_EQ(input.GetMousePosition(), Vector2f(1, 2));
    EXPECT_EQ(GetGlobalRandom().GetSeed(), 5u);
    // Later tests must not find this test's object through the global pointer.
    SetManagerPtrInContext(kInputManager, nullptr);
}

/// Two whole games: both compute the same frames.
TEST(ClusterGameTest, NodesRunInLockstep)
{
    const auto play = [](const std::string& arguments, std::string* output)
    {
        GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
        game.data.Manager("BuildSettings")["hasClusterRendering"] = true;
        // The same structure serves twice below: as the type of the elements and as the one
        // element.
        const GameData::Field wheel = GameData::Struct(
            "data", "ClusterInput",
            {GameData::String("m_Name", "Wheel"), GameData::String("m_DeviceName", ""),
             GameData::String("m_ServerUrl", ""), GameData::Int("m_Index", 0), GameData::Int("m_Type", 3)});
        game.data.managers.push_back({.classID = 236,
                                      .className = "ClusterInputManager",
                                      .fields = {GameData::Sequence("m_Inputs", "vector", wheel, {wheel})},
                                      .pathID = 16});
        GameData::SerializedFile& scene = game.data.AddScene("Assets/Wall.quarn").objects;
        AddScriptComponent(scene, AddGameObject(scene, "Watch"), game.data.AddScript("ClusterWatch", "Game"), {});
        EXPECT_EQ(game.Play("-batchmode -nographics -logfile - " + arguments), 8) << game.output;
        *output = game.output;
    };
    // Both command lines need the port before either game runs. The temporary socket finds one and
    // gives it up at the end of the statement.
    const int port = MasterSocket("127.0.0.1:*").GetPort(); // free by now
    const std::string address = "127.0.0.1:" + std::to_string(port);
    std::string outputs[2];
    // The slave may start before the master listens; Subscribe keeps trying.
    std::thread slave([&] { play("-client 5 " + address, &outputs[1]); });
    play("-server 1 " + address, &outputs[0]);
    slave.join();

    std::vector<std::string> frames[2];
    for (int node = 0; node < 2; ++node)
    {
        // The rest of the output differs between the nodes, so only the texts from "frame" to the
        // semicolon are compared.
        const std::regex frame("frame [0-9]+: [^;]*;");
        for (std::sregex_iterator i(outputs[node].begin(), outputs[node].end(), frame), end; i != end; ++i)
            frames[node].push_back(i->str());
    }
    EXPECT_GE(frames[0].size(), 69u);
    EXPECT_EQ(frames[0], frames[1]);
    EXPECT_THAT(frames[0].back(), testing::EndsWith(" 69.000000;"));
    EXPECT_THAT(outputs[0], testing::HasSubstr("[CR]: avgAckTime:"));
    // The 5 comes from the command line. In the messages, the only slave has the number 1.
    EXPECT_THAT(outputs[1], testing::HasSubstr("node 5"));
}
