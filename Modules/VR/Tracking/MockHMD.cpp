/*
 * Registers a display that exists in code alone and answers a VR device's calls. RegisterMockHMD
 * hands over a record whose Initialize fills the function table and creates s_State, with the
 * nodes and both occlusion meshes. Node states, occlusion meshes and input descriptions are read
 * from s_State until the shutdown event destroys it. The projection and the device information
 * come from constants and work without it.
 */
#include "Modules/VR/Tracking/MockHMD.h"

#include "Modules/VR/Tracking/VRJoystickState.h"
#include "Modules/VR/VRDeviceRegistry.h"
#include "Modules/VR/VRDeviceSDKTable.h"
#include "Modules/XR/Input/XRInputDeviceDefinition.h"
#include "Modules/XR/Tracking/VRNodeState.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <numbers>

namespace
{
constexpr char kName[] = "MockHMD";

/// The view volume at a distance of 1. The last one is what both eyes see together.
constexpr struct
{
    float left, right, bottom, top;
} kEyeTangents[] = {{-1.3911020F, 1.2414380F, -1.4636310F, 1.4622051F},
                    {-1.2484480F, 1.4048200F, -1.4814600F, 1.4647239F},
                    {-1.3911020F, 1.4048200F, -1.4636310F, 1.4622051F}};
constexpr Rectf kEyeRect(0.15F, 0.15F, 0.7F, 0.7F); // what people see of an eye's picture
constexpr uint32_t kEyeTextureWidth = 1512, kEyeTextureHeight = 1680;

// --- The corners that the lenses hide ---

constexpr uint32_t kOcclusionVertexCount = 78;

// The vertices lie in a unit square, from 0 to 1 on both axes. 6 of them belong to the edge and 4
// corners * 6 triangles * 3 = 72 to the fans, 78 together. MakeOcclusionMesh starts with
// uninitialised arrays and fills them exactly, so kCornerTriangles and the count have to change
// together.
struct OcclusionMesh
{
    Vector2f vertices[kOcclusionVertexCount];
    uint32_t indices[kOcclusionVertexCount];
};

/// Two triangles at the outer edge, then a fan in each corner, outside a circle.
OcclusionMesh MakeOcclusionMesh(uint32_t eye)
{
    constexpr float kRadius = 0.5854F;
    constexpr int kCornerTriangles = 6;
    constexpr Vector2f kLeftEdge[] = {{1.0F, 0.4996F}, {1.0F, 0.8037F},    {0.9683F, 0.7175F},
                                      {1.0F, 0.4996F}, {0.9683F, 0.7175F}, {0.9396F, 0.6519F}};
    constexpr Vector2f kRightEdge[] = {{0.0F, 0.4970F}, {0.0F, 0.8015F},    {0.0336F, 0.7141F},
                                       {0.0F, 0.4970F}, {0.0336F, 0.7141F}, {0.0617F, 0.6490F}};
    OcclusionMesh mesh;
    Vector2f* next = std::ranges::copy(eye == 0 ? kLeftEdge : kRightEdge, mesh.vertices).out;
    // The circle is wider than the square and leaves it where the cosine is 0.5 / 0.5854, about
    // 31.3 degrees from each axis. What remains of a quarter turn, 90 - 2 * 31.3 = 27.3 degrees,
    // is shared by 6 triangles of about 4.6 degrees.
    const float edgeAngle = std::acos(0.5F / kRadius);
    const float step = (std::numbers::pi_v<float> / 2 - 2 * edgeAngle) / kCornerTriangles;
    for (int corner = 0; corner < 4; ++corner)
    {
        const float first = float(corner) * std::numbers::pi_v<float> / 2 + edgeAngle;
        const auto getArcPoint = [&](int i)
        {
            const float angle = first + step * float(i);
            return Vector2f(0.5F + kRadius * std::cos(angle), 0.5F + kRadius * std::sin(angle));
        };
        // The tips go round as the angle grows: (1, 1), (0, 1), (0, 0), (1, 0). A tip has to lie
        // in the same quarter as its arc, or the triangles would cover the visible middle.
        const Vector2f tip(corner == 0 || corner == 3 ? 1 : 0, corner < 2 ? 1 : 0);
        for (int i = 0; i < kCornerTriangles; ++i)
        {
            *next++ = getArcPoint(i);
            *next++ = tip;
            *next++ = getArcPoint(i + 1);
        }
    }
    for (uint32_t i = 0; i < kOcclusionVertexCount; ++i)
        mesh.indices[i] = i;
    return mesh;
}

// --- The display's life ---

struct MockHMDState
{
    static constexpr uint32_t kMostNodes = 24;

    void AddNode(uint32_t type, const Vector3f& position);

    VRNodeState nodes[kMostNodes];
    uint32_t nodeCount = 0;
    OcclusionMesh occlusionMeshes[2] = {MakeOcclusionMesh(0), MakeOcclusionMesh(1)};
};
std::unique_ptr<MockHMDState> s_State; // from the first Initialize to the display's end

const char* GetNodeName(uint32_t type)
{
    // The index is the node type. The first four types share a name, and with it the id that
    // AddNode makes from the name.
    static constexpr const char* kNames[] = {
        "HMD", "HMD", "HMD", "HMD", "LeftHand", "RightHand", "GameController", "Unknown", "Hardware Tracker"};
    return type < std::size(kNames) ? kNames[type] : "Unknown";
}

/// Adds a node. There is one of each type at most.
void MockHMDState::AddNode(uint32_t type, const Vector3f& position)
{
    if (nodeCount == kMostNodes || std::ranges::count(nodes, type, &VRNodeState::nodeType))
        return;
    VRNodeState& node = nodes[nodeCount++];
    std::strcpy(node.name, GetNodeName(type));
    node.uniqueId = MakeUsageHint(node.name).id;
    node.nodeType = type;
    node.tracked = 1;
    node.available = kXRNodeHasPosition | kXRNodeHasRotation;
    node.position = position;
}

void OnEvent(int32_t event, uint32_t)
{
    if (event == kVREventShutdown)
        s_State.reset();
}

// Gives at most as many nodes as there is room for, in the order in which Initialize added them:
// room for 4 gets both eyes, the centre eye and the head, but no hands. The remaining entries stay
// untouched, and so do all of them without a state.
void GetNodeStates(VRNodeState* states, uint32_t capacity)
{
    if (s_State)
        std::copy_n(s_State->nodes, std::min(capacity, s_State->nodeCount), states);
}

void RefreshDeviceInformation(VRDeviceSDKTable* table)
{
    std::strcpy(table->modelName, "VR Test Mock");
    std::ranges::fill(table->mirrorRects, kEyeRect);
    table->refreshRate = 89.7F;
    table->eyeTextures.width = kEyeTextureWidth;
    table->eyeTextures.height = kEyeTextureHeight;
}

bool GetProjection(uint32_t eye, Matrix4x4f* projection, float zNear, float zFar)
{
    if (eye >= std::size(kEyeTangents))
        return false;
    const auto& tangents = kEyeTangents[eye];
    // The tangents hold at a distance of 1, so times zNear they give the edges of the near plane:
    // with zNear = 0.1, the left eye reaches from about -0.139 to 0.124.
    projection->SetFrustum(tangents.left * zNear, tangents.right * zNear, tangents.bottom * zNear, tangents.top * zNear,
                           zNear, zFar);
    return true;
}

void GetOcclusionMesh(uint32_t eye, const Vector2f** vertices, const uint32_t** indices, uint32_t* count)
{
    if (!s_State || eye >= 2 || !vertices || !indices || !count)
        return;
    // The caller gets pointers into s_State, not copies. They hold until the shutdown event.
    const OcclusionMesh& mesh = s_State->occlusionMeshes[eye];
    *vertices = mesh.vertices;
    *indices = mesh.indices;
    *count = kOcclusionVertexCount;
}

void DescribeMockDevice(uint32_t deviceID, XRInputDeviceDefinition* definition)
{
    static constexpr uint32_t kCharacteristics[] = {
        kXRHeadMounted | kXRTrackedDevice,
        kXRHeadMounted | kXRTrackedDevice,
        kXRHeadMounted | kXRTrackedDevice,
        kXRHeadMounted | kXRTrackedDevice,
        kXRHeldInHand | kXRTrackedDevice | kXRController | kXRLeft,
        kXRHeldInHand | kXRTrackedDevice | kXRController | kXRRight,
        kXRController,
        kXRTrackedDevice | kXRTrackingReference,
        kXRTrackedDevice,
    };
    const auto addFeature = [&](const char* name, uint32_t type)
    { definition->AddFeatureWithUsageHint(name, type, name); };
    const auto addPose = [&](const char* what)
    {
        addFeature(core::Format("%sPosition", what).c_str(), kXRInputAxis3D);
        addFeature(core::Format("%sRotation", what).c_str(), kXRInputRotation);
    };
    for (uint32_t i = 0; s_State && i < s_State->nodeCount; ++i)
    {
        const VRNodeState& node = s_State->nodes[i];
        if (node.uniqueId != deviceID)
            continue;
        // A type beyond the table gets no characteristics, and therefore no pose features.
        const uint32_t characteristics =
            node.nodeType < std::size(kCharacteristics) ? kCharacteristics[node.nodeType] : 0;
        definition->SetName(node.name);
        if (characteristics & kXRHeadMounted)
            for (const char* eye : {"LeftEye", "RightEye", "CenterEye"})
                addPose(eye);
        definition->SetCharacteristics(characteristics);
        if (characteristics & kXRTrackedDevice)
            addPose("Device");
    }
}

// One symmetric field of view stands for both eyes. Vertically the steepest of the four slopes,
// 1.48146, counts twice: about 2 * 56 = 112 degrees. Horizontally the outer angles of the two eyes
// are added, about 54.3 + 54.6 = 109 degrees, which makes the aspect ratio about 0.94.
void DescribeOptics(VRDeviceSDKTable& table)
{
    const auto& left = kEyeTangents[0];
    const auto& right = kEyeTangents[1];
    const float vertical =
        2 * std::atan(std::max({-left.bottom, left.top, -right.bottom, right.top})); // in radians, as the next
    const float horizontal = std::atan(-left.left) + std::atan(right.right);
    table.fieldOfView = vertical * 180 / std::numbers::pi_v<float>;
    table.aspectRatio = std::tan(horizontal / 2) / std::tan(vertical / 2);
}

bool Initialize(VRDeviceSDKTable* table)
{
    constexpr float kHalfEyeDistance = 0.011F;
    constexpr uintptr_t kNativeDevice = 12345;
    table->eyeTextures.supportedLayouts = kVRLayoutSeparate | kVRLayoutDoubleWide;
    table->eyeTextures.setCount = 1;
    // Made from the same text as the name of the head and eye nodes, so that DescribeMockDevice
    // finds them by this id.
    table->deviceID = MakeUsageHint("HMD").id;
    table->gameViewRenderMode = kVRMirrorBothEyes;
    table->renderStateMode = 2;
    // VRDevice::HandleGraphicsDeviceEvent compares this with its kForAll: on Metal it then both
    // begins and ends the plug-in's rendering.
    table->renderThreadMode = 1;
    table->tracksCameras = table->providesFieldOfView = table->providesAspectRatio = table->usesMirrorRects = true;
    table->nativeDevice = reinterpret_cast<void*>(kNativeDevice);
    table->OnEvent = &OnEvent;
    table->GetNodeStates = &GetNodeStates;
    table->GetJoystickStates = [](VRJoystickState*, uint32_t) {}; // there are none
    table->RefreshDeviceInformation = &RefreshDeviceInformation;
    table->GetProjection = &GetProjection;
    table->GetOcclusionMesh = &GetOcclusionMesh;
    table->DescribeInputDevice = &DescribeMockDevice;
    DescribeOptics(*table);
    // A second call without a shutdown in between fills the table anew but keeps the nodes and
    // meshes, so pointers from GetOcclusionMesh stay valid.
    if (s_State)
        return true;
    s_State = std::make_unique<MockHMDState>();
    s_State->AddNode(kXRNodeLeftEye, Vector3f(-kHalfEyeDistance, 0, 0));
    s_State->AddNode(kXRNodeRightEye, Vector3f(kHalfEyeDistance, 0, 0));
    for (const uint32_t type : {kXRNodeCenterEye, kXRNodeHead, kXRNodeLeftHand, kXRNodeRightHand})
        s_State->AddNode(type, Vector3f::kZero);
    return true;
}
} // namespace

const char* RegisterMockHMD()
{
    VRDeviceRecord record = {};
    std::strcpy(record.name, kName);
    std::strcpy(record.displayName, "Mock HMD");
    record.own784 = 1;
    record.refusesCapture = true;
    record.Initialize = &Initialize;
    record.IsPresent = [] { return true; };
    GetVRDeviceRegistration().RegisterVRDevice(record);
    return kName;
}
