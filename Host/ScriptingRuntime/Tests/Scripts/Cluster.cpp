/*
 * Tests input and frame data that the nodes of a cluster share. ClusterWatch logs a line each
 * frame, which can be compared between nodes, and ends the player after frame 70.
 * UseWithoutCluster expects the calls to fail softly when there is no cluster; Use needs one where
 * inputs can be added, and leaves its two inputs behind, so it can't run twice in the same player.
 */
#include "ScriptClasses/Cluster.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

using namespace QuarnEngine;

namespace
{
/// Logs what must be the same on all nodes. Only the master turns the wheel.
struct ClusterWatch : MonoBehaviour
{
    void Update()
    {
        constexpr int32_t kEnd = 70;
        const int32_t frame = Time::GetFrameCount();
        const float random = CallEngine<"QuarnEngine.Random::get_value", float>();
        // The line is written before the master sets the axis, so it shows a value from an earlier
        // frame.
        Debug::Log("frame " + std::to_string(frame) + ": " + std::to_string(Time::GetTime()) + " " +
                   std::to_string(random) + " " + std::to_string(ClusterInput::GetAxis("Wheel")) + ";");
        if (ClusterNetwork::IsMasterOfCluster())
            ClusterInput::SetAxis("Wheel", float(frame));
        if (frame == 1)
            Debug::Log("node " + std::to_string(ClusterNetwork::GetNodeIndex()));
        // The exit code tells how it went: 1 if the node is disconnected by then, 8 if it is still
        // in the cluster.
        if (frame >= kEnd)
            Application::Quit(ClusterNetwork::IsDisconnected() ? 1 : 8);
    }
};
const auto s_ClusterWatch = Class<ClusterWatch, MonoBehaviour>("Game.ClusterWatch");

void UseWithoutCluster()
{
    Expect(!ClusterNetwork::IsMasterOfCluster() && ClusterNetwork::IsDisconnected());
    Expect(ClusterNetwork::GetNodeIndex() == -1 && !ClusterInput::AddInput("a", "", "", 0, {}));
    // Unknown names read as neutral values: 0 for an axis, and a rotation with w = 1.
    Expect(ClusterInput::GetAxis("Wheel") == 0 && ClusterInput::GetTrackerRotation("Wheel").w == 1);
}

void Use()
{
    constexpr auto kCustom = ClusterInputType::CustomProvidedInput, kTracker = ClusterInputType::Tracker;
    Expect(ClusterInput::AddInput("wand", "Wand", "there", 2, kTracker));
    // Names are unique, so adding one again is refused and the first input stays.
    Expect(!ClusterInput::AddInput("wand", "Wand", "there", 2, kTracker));
    Expect(!ClusterInput::EditInput("rod", "", "", 0, kTracker));
    ClusterInput::SetTrackerPosition("wand", {1, 2, 3});
    Expect(ClusterInput::GetTrackerPosition("wand") == Vector3{}); // it isn't ours
    // Only an input of the custom kind takes values from scripts, which is why the position sticks
    // here and didn't for the wand.
    Expect(ClusterInput::AddInput("own", "", "", 0, kCustom));
    ClusterInput::SetTrackerPosition("own", {1, 2, 3});
    ClusterInput::SetButton("own", true);
    ClusterInput::SetAxis("own", 4);
    Expect(ClusterInput::GetTrackerPosition("own") == Vector3{1, 2, 3} && ClusterInput::GetButton("own"));

    // Two inputs of 33 bytes
    uint8_t state[74] = {7};
    // The state needs 74 bytes, so 71 are too few: the result is negative and the buffer keeps its
    // 7.
    Expect(ClusterSerialization::SaveClusterInputState(state, 71) == -3 && state[0] == 7);
    Expect(ClusterSerialization::SaveClusterInputState(state, 74) == 74 && state[0] == 22);
    // A value other than the saved 4 shows whether a restore has changed anything.
    ClusterInput::SetAxis("own", 5);
    // A state that is cut short is refused as a whole, so the axis stays at 5.
    Expect(!ClusterSerialization::RestoreClusterInputState(state, 69) && ClusterInput::GetAxis("own") == 5);
    Expect(ClusterInput::GetButton("own"));
    Expect(ClusterSerialization::RestoreClusterInputState(state, 74) && ClusterInput::GetAxis("own") == 4);
    state[0] = 21;
    // A different first byte is enough for a refusal, even at full length.
    Expect(!ClusterSerialization::RestoreClusterInputState(state, 74));
}
const auto s_Calls = Class<void, System::Object>("Game.Cluster")
                         .StaticMethod("UseWithoutCluster", &UseWithoutCluster)
                         .StaticMethod("Use", &Use);
} // namespace
