#pragma once

#include "Modules/VFX/Batches/VFXTaskCommandList.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/XorshiftRandom.h"

class Camera;
class VFXIndirectArgsBuilder;

/// The time that passes in a frame.
struct VFXFrameTime
{
    struct Clock
    {
        float delta;        ///< never negative, and never more than the manager allows
        uint32_t stepCount; ///< fixed steps
        float fixedTotal;   ///< their time
    };
    Clock scaled;
    Clock unscaled;
};

/// An output event: a spawner has written into the buffer.
struct VFXOutputEvent
{
    uint32_t systemIndex;
    uint32_t cpuBufferIndex;
};

/// A step of one effect. The same struct goes through all of the effect's steps in a frame, which change it.
struct VFXStepParameters
{
    Matrix4x4f worldToLocal = Matrix4x4f::identity; ///< both matrices are set only if the asset wants them
    Matrix4x4f localToWorld = Matrix4x4f::identity;
    float deltaTime = 0;
    float stepDelta = 0; ///< before the effect's play rate
    double time = 0;
    float playRate = 1;
    uint32_t frameIndex = 0;  ///< the manager's
    uint32_t stepCounter = 0; ///< steps that are done
    uint32_t seed = 0;
    uint32_t instanceIndex = 0; ///< the effect's slot in its batch
    XorshiftRandom* random = nullptr;
    dynamic_array<VFXOutputEvent>* outputEvents = nullptr; ///< the effect's, while its systems are updated
    bool drawsNothing = true; ///< another step follows in this frame, or nobody sees the effect
    bool isLastOfFrame = false;
    bool needsExpressions = true; ///< they have to be evaluated before anybody uses them
};

/// The parts of a step, as bits.
enum VFXStepTasks : uint32_t
{
    kVFXProcessCommands = 1,
    kVFXEvaluate = 2,
    kVFXGatherBounds = 4,
    kVFXSimulate = 8,
};

/// The data of the main camera that expressions read on any thread.
struct VFXCameraRecord
{
    static constexpr uint32_t kBufferCount = 3;

    /// The view of the camera in this frame. Without a camera, it has these defaults.
    struct View
    {
        Matrix4x4f localToWorld = Matrix4x4f::identity;
        float verticalFieldOfView = 1.0471976F; ///< in radians
        float nearClip = 0.3F;
        float farClip = 1000;
        float aspect = 1;
        Vector2f targetSize = Vector2f(1920, 1080);
        Vector2f lensShift = Vector2f(0, 0);
        bool isOrthographic = false;
        float orthographicSize = 5;
    };
    /// Takes the data of a camera. Null stands for none.
    void SetCamera(Camera* newCamera);

    /// The index of a kind of buffer, which is one bit. It is kBufferCount, with an error in the log, for anything
    /// else.
    static uint32_t GetBufferIndex(uint32_t type);

    Camera* camera = nullptr; ///< null unless an effect needs it
    View view;
    int32_t buffers[kBufferCount] = {}; ///< textures of a render pipeline, by their instance IDs
    int32_t bufferArguments[2] = {};
};

/// The work that a thread that updates effects leaves for later.
struct VFXThreadSlot
{
    explicit VFXThreadSlot(MemLabelId label) : updateCommands(label), cameraCommands(label), renderCommands(label) {}

    VFXTaskCommandList updateCommands; ///< once a frame, when all effects are updated
    VFXTaskCommandList cameraCommands; ///< before each camera
    VFXTaskCommandList renderCommands; ///< the same, when it is known what the camera sees
};

/// The parts of the manager that a thread needs to update effects. Each has its own.
struct VFXUpdateContext
{
    VFXThreadSlot& slot;
    VFXIndirectArgsBuilder& indirectArgs;
    const VFXCameraRecord& camera;
    uint32_t slotIndex;
    /// Whether somebody has added a render command that changes the counts of indirect draws.
    bool& hasRenderTimeIndirectArgs;
};
