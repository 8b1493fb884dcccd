#pragma once

#include "Platform/Metal/Commands/MetalClearRecord.h"
#include "Platform/Metal/Draws/MetalConstantBufferBinder.h"
#include "Platform/Metal/GpuProgramMetal.h"
#include "Platform/Metal/RenderSurfaceMetal.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Math/RectInt.h"

#include <memory>
#include <optional>
#include <vector>

class ComputeProgramMetal;
class GfxDeviceMetalBase;
class ProfilerMarker;
struct MetalTimestamps;
struct FoveatedRenderingConfiguration;

/// The progress of the GPU that a commit waits for.
enum class MetalWait : uint32_t
{
    None,
    Scheduled,
    Completed
};

/// Lets encoders of a command buffer wait for each other.
struct MetalFencePair
{
    Gpu::Ref<Gpu::Fence> current;
    Gpu::Ref<Gpu::Fence> previous;
};

/// Takes a new fence, if the device has any. The next user waits for the previous one.
void AdvanceFencePair(MetalFencePair& pair);

/// The commands of one device, and the state that they are given in.
///
/// The engine draws, computes and copies as it likes. The GPU wants that sorted into encoders, of which a command
/// buffer has one open at a time. Asking for one ends the one in the way:
///
///     context.GetBlitEncoder()->GenerateMipmaps(texture);   // ends the render pass, if there is one
///
/// Uploads have a command buffer of their own, which the GPU gets first, and so has compute work that comes up while a
/// render pass is open. See GfxDeviceMetalBase::EnsureRenderEncoder for how passes begin.
///
/// One thread at a time uses a context.
class MetalContext
{
public:
    MetalContext();
    MetalContext(const MetalContext&) = delete;
    ~MetalContext();

    // MetalContext.cpp

    void SetDevice(GfxDeviceMetalBase* device);
    GfxDeviceMetalBase* GetDevice() const { return m_Device; }
    /// Gives the context of a worker device the state of the main one.
    void CopyMetalContextState(MetalContext& main);
    /// Forgets all recorded work.
    void Reset();
    /// Forgets the open encoders: others end and commit them.
    void ForgetEncoders();

    /// The frame's command buffer, made if need be. Null without one when `create` is false.
    Gpu::CommandBuffer* GetCommandBuffer(bool create = true);
    void CreateCommandBuffer();
    Gpu::CommandQueue* GetCommandQueue() const { return m_Queue; }
    /// Ends all encoders, and hands everything to the GPU.
    void Commit(MetalWait wait);
    /// Commits as soon as no render pass is open.
    void RequestCommit();
    void CommitUploadCommandBuffer();
    void CommitComputeCommandBuffer(MetalWait wait = MetalWait::None);
    /// Hands the compute command buffer to the caller, who commits it. May return null.
    Gpu::Ref<Gpu::CommandBuffer> TakeComputeCommandBuffer() { return std::exchange(m_Compute, {}); }
    /// Call it after each copy of the upload encoder, whose copies are committed now and then.
    void CountUpload();
    void CommitStateChangeWork();

    // Never null, and open until another one is asked for
    Gpu::ComputeCommandEncoder* BeginComputeEncoder(); ///< in the frame's command buffer
    Gpu::ComputeCommandEncoder* GetComputeEncoder();   ///< beside an open render pass
    Gpu::BlitCommandEncoder* GetBlitEncoder();
    Gpu::BlitCommandEncoder* GetUploadEncoder();
    Gpu::ResourceStateCommandEncoder* GetStateEncoder();

    /// Fences for draws whose vertices a kernel makes first. Returns null where heaps are tracked.
    MetalFencePair* GetTessellationFences() { return m_TracksHeaps ? nullptr : &m_TessellationFences; }

    /// Returns null outside of render passes.
    Gpu::RenderCommandEncoder* GetRenderEncoder() const { return m_RenderEncoder; }
    /// Begins a render pass. None may be open. There is no encoder afterwards when there is nothing to draw into.
    void BeginRenderEncoder(const Gpu::RenderPassDescriptor& pass);
    /// Goes on with an encoder that was made elsewhere.
    void SetRenderEncoder(Gpu::RenderCommandEncoder* encoder);
    void EndRenderEncoder();
    void EndComputeEncoder();
    void EndBlitEncoder();
    /// Ends the compute encoder and the render pass.
    void EndPassEncoders();
    /// The descriptor of the open render pass; null when none is open.
    const Gpu::RenderPassDescriptor* GetPassDescriptor() const { return m_Pass ? &*m_Pass : nullptr; }

    void SetRenderTargetSetup(const RenderTargetSetup& setup);
    /// Says that other targets come next: then the store actions decide what a pass keeps at its end. Otherwise it
    /// keeps everything, since it will be continued.
    void SetLeavingTargets(bool isLeaving) { m_IsLeavingTargets = isLeaving; }
    /// Call it at the end of a pass. Returns the targets with their store actions.
    RenderTargetSetup EndTargets(const Gpu::RenderPassDescriptor& pass);

    // Commands/MetalRenderPasses.cpp

    /// Records the targets without ending anything. The viewport covers them. Targets that are cleared become black,
    /// with the farthest depth, unless values are given for them.
    void ResetViewportToSurface(const RenderTargetSetup& setup, const ColorRGBAf* clearColors = nullptr,
                                const DepthStencilValue* clearDepthStencil = nullptr);
    /// Describes a pass for the current targets. It takes up the pending clear.
    Gpu::RenderPassDescriptor BuildRenderPassDescriptor();
    void UpdateAttachmentFormatKey();
    /// Makes the next render pass begin with this clear.
    void SetFoldedClear(const MetalClearRecord& clear);
    /// Makes the back buffer begin with this clear, as soon as there is one.
    void SetDeferredClear(const MetalClearRecord& clear);
    void RunDeferredClear();

    // Commands/MetalProfiling.cpp

    void BeginProfileEvent(ProfilerMarker& marker);
    void EndProfileEvent(ProfilerMarker& marker);
    /// Names the encoder like the innermost event.
    void LabelEncoder(Gpu::CommandEncoder& encoder, const char* kind) const;
    /// Closes the command buffer's debug groups at its end. The next one opens them again.
    void PopDebugGroups();
    bool InitCounterSampling();
    void ReleaseCounterSampling();
    bool SampleTimestamp(uint32_t slot);
    /// Delivers the times as soon as the GPU has them.
    void ResolveMetalCounters(uint32_t first, uint32_t count, std::shared_ptr<MetalTimestamps> results);

    // Commands/MetalFoveation.cpp

    /// Mode 1 draws with a map of the rates. Each frame begins without one.
    void SetRasterizationRateMode(uint32_t mode);
    void BeginRasterizationRateFrame();
    void SetRasterizationRateParams(const FoveatedRenderingConfiguration* parameters);
    bool IsRasterizationRateMapActive() const;
    Gpu::Extent GetRasterizationRateScreenSize() const;
    Gpu::Extent GetRasterizationRatePhysicalSize() const;
    /// With these, fragment programs find where a place on the screen was drawn. Null when nobody has asked for a map.
    Gpu::Buffer* GetRasterizationRateParameters() const
    {
        return m_IsRateMapRequested ? m_RateParameterBuffer.Get() : nullptr;
    }

    // Draws/MetalContextPrograms.cpp

    using Programs = GpuProgram* const (&)[kShaderTypeCount];
    using Parameters = const GpuProgramParameters* const (&)[kShaderTypeCount];
    /// `data` are the parameters' values, as GpuProgramParameters prepares them, or null.
    void SetShaderPrograms(Programs programs, Parameters parameters, const uint8_t* const* data);
    /// Returns true when a program lacks a buffer: its draws are left out, with a warning.
    bool CheckRequiredBuffers(const core::string& programName);

    // The state for the next draw, which tells the encoder what has changed.

    struct State
    {
        GpuProgram* programs[kShaderTypeCount] = {};
        const GpuProgramParameters* parameters[kShaderTypeCount] = {};
        struct MatrixPlace
        {
            int32_t entry = -1; ///< a MetalConstantBufferBinder's
            uint32_t offset = 0;
        };
        MatrixPlace matrices[kShaderPerDrawMatrixCount][2]; ///< in the constants of vertex and fragment program
        ComputeProgramMetal* computeProgram = nullptr;      ///< the one that the encoder has
        Gpu::Ref<Gpu::RenderPipelineState> renderPipeline;  ///< the one that the encoder has
        RenderTargetSetup targets;
        int16_t attachmentFormats = -1; ///< in the AttachmentFormatRegistry
        RectInt viewport;               ///< from the top down
        RectInt scissor;
        bool isScissorEnabled = false;

        const DeviceBlendState* blendState = nullptr;
        const DeviceRasterState* rasterState = nullptr;
        const DeviceDepthState* depthState = nullptr;
        const DeviceStencilState* stencilState = nullptr;
        uint32_t stencilReference = ~0U;
        bool isRasterStateDirty = true;
        bool isDepthStencilDirty = true;
        bool isFrontFaceFlipped = false;
        bool isWireframe = false;
        bool writesSRGB = false;

        // For passes with several subpasses
        RemapKey fragmentRemapKey = kIdentityRemapKey;
        int32_t depthAttachment = -1;

        // The textures and buffers that fragment programs write besides their colours, one in each place.
        int32_t lastRandomWriteTarget = -1;
        TextureID randomWriteTextures[kMaxSupportedRenderTargets] = {};
        GfxBufferID randomWriteBuffers[kMaxSupportedRenderTargets] = {};

        bool hasFoldedClear = false;
        MetalClearRecord foldedClear;
        bool hasDeferredClear = false;
        MetalClearRecord deferredClear;
    };
    State state;
    MetalConstantBufferBinder binder;

private:
    void RefreshQueue();
    Gpu::Ref<Gpu::CommandBuffer> NewTimedCommandBuffer(bool isCompute);
    void EndParallelPass();
    template <class Function>
    void ForGroups(const Function& function);
    void FlushPendingSamples(bool canSample);
    Gpu::CommandEncoder* PickSamplingEncoder() const;
    void CommitAtOnce(Gpu::Ref<Gpu::CommandBuffer>& commands);
    void RebuildRasterizationRateMaps();

    GfxDeviceMetalBase* m_Device = nullptr;
    Gpu::Ref<Gpu::CommandQueue> m_Queue;
    Gpu::Ref<Gpu::CommandBuffer> m_Frame;
    Gpu::Ref<Gpu::CommandBuffer> m_Compute;
    Gpu::Ref<Gpu::CommandBuffer> m_Upload;
    Gpu::Ref<Gpu::CommandBuffer> m_StateChange;
    Gpu::Ref<Gpu::RenderCommandEncoder> m_RenderEncoder;
    Gpu::Ref<Gpu::ComputeCommandEncoder> m_ComputeEncoder;
    Gpu::Ref<Gpu::BlitCommandEncoder> m_BlitEncoder;
    Gpu::Ref<Gpu::BlitCommandEncoder> m_UploadEncoder;
    Gpu::Ref<Gpu::ResourceStateCommandEncoder> m_StateEncoder;
    uint32_t m_UploadCount = 0;
    bool m_IsCommitRequested = false;
    bool m_IsLeavingTargets = false;

    // True where the system doesn't see by itself that textures in heaps are still in use
    bool m_TracksHeaps = false;
    MetalFencePair m_MainFences;
    MetalFencePair m_ComputeFences;
    MetalFencePair m_TessellationFences;

    std::optional<Gpu::RenderPassDescriptor> m_Pass;
    ColorRGBAf m_ClearColors[kMaxSupportedRenderTargets]; // for targets that the next pass clears
    DepthStencilValue m_ClearDepthStencil = {1.0F, 0};

    uint32_t m_RasterizationRateMode = 0;
    bool m_IsRateMapRequested = false;
    const FoveatedRenderingConfiguration* m_RateParameters = nullptr;
    Gpu::Ref<Gpu::RasterizationRateMap> m_RateMaps[2]; // the second one is upside down
    Gpu::Ref<Gpu::Buffer> m_RateParameterBuffer;

    Gpu::Ref<Gpu::CounterSampleBuffer> m_CounterSamples;
    std::vector<const char*> m_DebugGroups; // innermost last. The markers have the names
    struct PendingSample
    {
        ProfilerMarker* marker;
        bool isEnd;
    };
    std::vector<PendingSample> m_PendingSamples; // for the next encoder that can take them
};

/// Turns rows counted from below into rows counted from above, where the target wants that: the engine draws into some
/// upside down instead.
RectInt FlipRectToTarget(const RenderTargetSetup& targets, const RectInt& rect);

/// The whole area that is drawn into.
RectInt GetTargetRect(const RenderTargetSetup& setup);

/// The targets for drawing into the back buffer. Its old colours need not be kept.
RenderTargetSetup MakeDefaultRenderTargetSetup();
