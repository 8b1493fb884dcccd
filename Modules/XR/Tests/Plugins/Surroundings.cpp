// What a plug-in for gloves and a room scanner would be: a left hand that presses a button and is taken off again, and
// a wall 5 metres away.

#include <algorithm>
#include <cstdint>
#include <initializer_list>

namespace
{
using Callback = void (*)();

// The engine's tables are matched by position and not by name. Entries that aren't used here are
// still declared, in the right number, so that those after them keep their offsets. The same holds
// for the other interfaces below.
struct EngineInterfaces
{
    void* others[2];
    void* (*getInterfaceByHalves)(uint64_t high, uint64_t low);
};

struct LifecycleProvider
{
    void* userData;
    int32_t (*callbacks[4])(void* handle, void* userData); // initialize, start, stop, shutdown
};
using RegisterLifecycleProvider = uint8_t (*)(const char* pluginName, const char* id, const LifecycleProvider*);

struct Vector3
{
    float x, y, z;
};
struct Quaternion
{
    float x, y, z, w;
};

// --- The glove ---

struct Bone
{
    uint32_t parent;
    Vector3 position;
    Quaternion rotation;
};
// Holds indices of bone features, not bones: each finger has room for five, and 0xFFFFFFFF stands
// for none.
struct Hand
{
    uint32_t rootBone;
    uint32_t fingerBones[5][5];
};

struct InputInterface
{
    RegisterLifecycleProvider registerLifecycleProvider;
    uint32_t (*registerInputProvider)(void* handle, const void* provider);
    uint32_t (*reportDeviceConnected)(void* handle, uint32_t id);
    uint32_t (*reportDeviceDisconnected)(void* handle, uint32_t id);
    Callback others[4];
    uint32_t (*setName)(void* definition, const char* name);
    uint32_t (*setCharacteristics)(void* definition, uint32_t characteristics);
    Callback othersOfDefinitions[5];
    uint32_t (*addFeatureWithUsageHint)(void* definition, const char* name, uint32_t type, const char* usage);
    Callback addUsageHint;
    Callback setStateCustom;
    uint32_t (*setStateBinary)(void* state, uint32_t feature, bool value);
    Callback setStateNumbers[3];
    uint32_t (*setStateAxis3D)(void* state, uint32_t feature, Vector3 value);
    Callback setStateRotation;
    uint32_t (*setStateBone)(void* state, uint32_t feature, Bone value);
    uint32_t (*setStateHand)(void* state, uint32_t feature, Hand value);
};
// Set by QuarnPluginLoad before anything is registered, since all callbacks for the glove that
// report something go through it.
const InputInterface* s_Input;

// The device's id, which must be the same when it is connected and when it is disconnected.
constexpr uint32_t kGlove = 3;
// The test's clock. It counts the updates of type 0: the button is down from the third, and the
// glove goes at the twelfth.
uint32_t s_FrameCount;

uint32_t UpdateInput(void* handle, void*, uint32_t updateType)
{
    // The type is compared first, so other updates don't advance the count. Equality makes the
    // glove go once and not again at the thirteenth.
    if (updateType == 0 && ++s_FrameCount == 12)
        s_Input->reportDeviceDisconnected(handle, kGlove);
    return 0;
}

// The order matters: features are numbered as they are added, from position 0 and rotation 1 to
// button 2, hand 3, wrist 4 and thumb 5. UpdateGlove sets them by these numbers.
uint32_t DescribeGlove(void*, void*, uint32_t, void* definition)
{
    constexpr uint32_t kBinary = 1, kAxis3D = 5, kRotation = 6, kHand = 7, kBone = 8;
    constexpr uint32_t kLeftTrackedHand = 0x128;
    s_Input->setName(definition, "Glove");
    s_Input->setCharacteristics(definition, kLeftTrackedHand);
    s_Input->addFeatureWithUsageHint(definition, "position", kAxis3D, "DevicePosition");
    s_Input->addFeatureWithUsageHint(definition, "rotation", kRotation, "DeviceRotation");
    s_Input->addFeatureWithUsageHint(definition, "button", kBinary, "TriggerButton");
    s_Input->addFeatureWithUsageHint(definition, "hand", kHand, "HandData");
    s_Input->addFeatureWithUsageHint(definition, "wrist", kBone, "Wrist");
    s_Input->addFeatureWithUsageHint(definition, "thumb", kBone, "Thumb");
    return 0;
}

/// Describes the glove, which has moved up by the time when the frame is drawn.
uint32_t UpdateGlove(void*, void*, uint32_t, uint32_t updateType, void* state)
{
    constexpr uint32_t kNone = 0xFFFFFFFF, kWrist = 4, kThumb = 5;
    Hand hand;
    // The hand starts uninitialized, so all 5 x 5 bones are set to none before the thumb gets its
    // one.
    std::fill_n(&hand.fingerBones[0][0], 25, kNone);
    hand.rootBone = kWrist;
    hand.fingerBones[0][0] = kThumb;
    // The height is 1.25 for type 0 and 1.5 for type 1. Floats hold these numbers exactly, so the
    // text that the game test looks for has no rounding in it.
    s_Input->setStateAxis3D(state, 0, {-0.5F, 1.25F + 0.25F * float(updateType), 0.25F});
    s_Input->setStateBinary(state, 2, s_FrameCount >= 3);
    s_Input->setStateHand(state, 3, hand);
    // The wrist is the root and has no parent; the thumb below names the wrist as its own. The
    // last value is the rotation that turns nothing.
    s_Input->setStateBone(state, kWrist, {kNone, {0, 0, 0}, {0, 0, 0, 1}});
    s_Input->setStateBone(state, kThumb, {kWrist, {0.125F, 0, 0}, {0, 0, 0, 1}});
    return 0;
}

uint32_t HandleEvent(void*, void*, uint32_t, uint32_t, void*, uint32_t)
{
    return 3;
}

int32_t InitializeInput(void* handle, void*)
{
    // The place in the table decides what a function is called for, so the gaps must stay. The
    // places after the sixth are null as well.
    const Callback provider[15] = {
        nullptr, reinterpret_cast<Callback>(&UpdateInput), reinterpret_cast<Callback>(&DescribeGlove),
        nullptr, reinterpret_cast<Callback>(&UpdateGlove), reinterpret_cast<Callback>(&HandleEvent)};
    return int32_t(s_Input->registerInputProvider(handle, provider));
}

// The glove is connected here and not in InitializeInput, where its provider is only just being
// registered.
int32_t StartInput(void* handle, void*)
{
    return int32_t(s_Input->reportDeviceConnected(handle, kGlove));
}

// --- The room ---

struct MeshInfo
{
    // Two halves of one id, which come back to AcquireMesh in the same order.
    uint64_t id[2];
    bool hasChanged;
    uint32_t priority;
};
// The engine allocates this and its buffers; AcquireMesh only fills them in.
struct MeshLayout
{
    Vector3* positions;
    void* attributes[4];
    uint16_t* indices;
    uint64_t counts[2];
    uint32_t formats[2];
    Vector3 position;
};

struct MeshInterface
{
    MeshInfo* (*allocateMeshInfos)(void* infos, uint64_t count);
    Callback addMeshTransforms;
    MeshLayout* (*allocateMesh)(void* output, uint64_t vertexCount, uint64_t indexCount, uint32_t indexFormat,
                                uint32_t attributes, uint32_t topology);
    Callback others[2];
    uint32_t (*registerMeshProvider)(void* handle, const void* provider);
    RegisterLifecycleProvider registerLifecycleProvider;
};
const MeshInterface* s_Meshes;

// Announces a single mesh and reports it as changed each time. Its id {7, 8} is the one that
// AcquireMesh accepts.
uint32_t GetMeshInfos(void*, void*, void* infos)
{
    *s_Meshes->allocateMeshInfos(infos, 1) = {{7, 8}, true, 0};
    return 0;
}

uint32_t AcquireMesh(void*, void*, const uint64_t* id, void* output)
{
    // An unknown id fails before anything is allocated.
    if (id[0] != 7 || id[1] != 8)
        return 1;
    // Four corners and six indices: two triangles that share the diagonal from corner 0 to corner
    // 2.
    MeshLayout* const wall = s_Meshes->allocateMesh(output, 4, 6, 0, 0, 0);
    // A square of 2 x 2 around its own origin. With x to the right and y up, both triangles run
    // clockwise when seen from the room's origin.
    const Vector3 corners[] = {{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}};
    const uint16_t indices[] = {0, 1, 2, 0, 2, 3};
    std::copy_n(corners, 4, wall->positions);
    std::copy_n(indices, 6, wall->indices);
    // The distance is in the position and not in the corners, whose z is 0. A reader that ignores
    // the position would find the wall at 0.
    wall->position = {0, 0, 5};
    return 0;
}

int32_t InitializeMeshes(void* handle, void*)
{
    const Callback provider[7] = {nullptr, reinterpret_cast<Callback>(&GetMeshInfos),
                                  reinterpret_cast<Callback>(&AcquireMesh)};
    return int32_t(s_Meshes->registerMeshProvider(handle, provider));
}

// Fills the steps of a life cycle in which there is nothing to do.
int32_t Nothing(void*, void*)
{
    return 0;
}
} // namespace

// Exported with C linkage, so that the engine can find it by its plain name. The engine must offer
// both interfaces, as both are used right away.
extern "C" __attribute__((visibility("default"))) void QuarnPluginLoad(const EngineInterfaces* engine)
{
    s_Input = static_cast<const InputInterface*>(engine->getInterfaceByHalves(0x2B53FA871CDA6802, 0x942BCA0C8EF13193));
    s_Meshes = static_cast<const MeshInterface*>(engine->getInterfaceByHalves(0xEDE929DFD83A492A, 0xB70BE1F8BA304C69));
    const LifecycleProvider input = {nullptr, {&InitializeInput, &StartInput, &Nothing, &Nothing}};
    const LifecycleProvider meshes = {nullptr, {&InitializeMeshes, &Nothing, &Nothing, &Nothing}};
    // These names and ids must agree with the manifest that XRGameTest writes.
    s_Input->registerLifecycleProvider("Surroundings", "Gloves", &input);
    s_Meshes->registerLifecycleProvider("Surroundings", "Room", &meshes);
}
