/*
 * Follows a glove and a scanned wall through the XR calls, then quits with code 9. Start hooks the
 * listeners, starts the first input and mesh subsystems and asks for a mesh for each reported
 * info; Show is called with the result. Update works from flags that stay set: the press is
 * handled once, frames count from the first Show, and quitting needs both the glove's loss after
 * the press and more than five counted frames.
 */
#include "ScriptClasses/PhysicsQueries.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/XRInput.h"
#include "ScriptClasses/XRMeshes.h"

#include <cstdlib>

using namespace QuarnEngine;
using namespace QuarnEngine::XR;

namespace
{
/// Tells what a glove does, and shows the wall that a scanner sees: "Room.png".
struct Explorer : MonoBehaviour
{
    void Start()
    {
        Application::SetBeforeRenderListener([] { s_Drawn = InputTracking::GetLocalPosition(XRNode::LeftHand); });
        InputDevices::deviceConnected = [](const InputDevice& device) { Debug::Log(device.GetName() + " is on"); };
        InputDevices::deviceDisconnected = [](const InputDevice& device) { Debug::Log(device.GetName() + " is off"); };
        (*SubsystemManager::GetSubsystemDescriptors<XRInputSubsystemDescriptor>())[0]->Create()->Start();
        m_Room = static_cast<XRMeshSubsystem*>(
            (*SubsystemManager::GetSubsystemDescriptors<XRMeshSubsystemDescriptor>())[0]->Create());
        m_Room->Start();
        for (const MeshInfo& info : *m_Room->GetMeshInfos())
            m_Room->GenerateMeshAsync(info.meshId, New<Mesh>("Wall"), GetComponent<MeshCollider>(), 0,
                                      [this](const MeshGenerationResult& result) { Show(result); });
    }

    void Update()
    {
        const InputDevice glove = InputTracking::GetDeviceAtXRNode(XRNode::LeftHand);
        bool isDown = false;
        if (!m_HasPressed && glove.TryGetFeatureValue("TriggerButton", &isDown) && isDown)
        {
            // Set before the hand data is read, so a failed read is not tried again on a later
            // frame.
            m_HasPressed = true;
            const Vector3 position = InputTracking::GetLocalPosition(XRNode::LeftHand);
            Hand hand;
            auto* const thumb = New<List<Bone>>();
            Vector3 tip;
            if (glove.TryGetFeatureValue("HandData", &hand) && hand.TryGetFingerBones(0, thumb) &&
                (*thumb)[0].TryGetPosition(&tip))
                Debug::Log("pressed at " + std::to_string(position.y) + ", thumb at " + std::to_string(tip.x) +
                           ", drawn at " + std::to_string(s_Drawn.y));
        }
        // Looks at validity just after the press, as the glove may also be invalid before it
        // connects. Once set, a reconnect does not clear it.
        m_IsOff |= m_HasPressed && !glove.IsValid();
        m_FrameCount += m_IsShown;
        // Equality takes the picture once, on the second Update that counts.
        if (m_FrameCount == 2)
            ScreenCapture::CaptureScreenshot(std::string(getenv("HOME")) + "/Room.png");
        if (m_FrameCount > 5 && m_IsOff)
            Application::Quit(9);
    }

private:
    void Show(const MeshGenerationResult& result)
    {
        GetComponent<MeshFilter>()->SetSharedMesh(result.mesh);
        RaycastHit hit;
        const bool isHit = Physics::Raycast({{0, 0, 0}, {0, 0, 1}}, &hit);
        Debug::Log("a wall " + (isHit ? std::to_string(hit.distance) : "nowhere"));
        m_IsShown = true;
    }

    // Static because the listener that writes it captures no Explorer.
    static inline Vector3 s_Drawn; ///< where the glove was when the last frame was drawn
    XRMeshSubsystem* m_Room;
    bool m_HasPressed = false, m_IsOff = false, m_IsShown = false;
    int32_t m_FrameCount = 0;
};
const auto s_Explorer = Class<Explorer, MonoBehaviour>("Game.Explorer");
} // namespace
