// What the toolkit's renderer, which lives in scripts, asks of the graphics device.

#include "Modules/UIToolkit/Renderer/UIRIntermediateRenderer.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Modules/UIToolkit/UIToolkitFrame.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>

#define UTILITY "QuarnEngine.UIElements.UIR.Utility"

// DrawRanges uses this marker twice, for its own sample and for the event that it gives to the
// device.
static ProfilerMarker s_DrawRanges("UIR.DrawRanges", kProfilerUIDetails);

namespace
{
// --- Buffers ---

GfxBuffer* AllocateBuffer(int32_t count, int32_t stride, bool isVertexBuffer)
{
    // Negative numbers would become huge sizes when cast to size_t. Zero is let through.
    if (count < 0 || stride < 0)
        return nullptr;
    // Both factors are widened before they are multiplied: 40000000 elements of 64 bytes make
    // 2560000000 bytes, too many for an int32_t.
    return GetGfxDevice()->CreateAndInitBuffer({.size = size_t(count) * size_t(stride),
                                                .stride = uint32_t(stride),
                                                .target = isVertexBuffer ? kGfxBufferVertex : kGfxBufferIndex,
                                                .mode = kGfxBufferModeInPlace},
                                               nullptr);
}

void FreeBuffer(GfxBuffer* buffer)
{
    // AllocateBuffer returns null for a negative count or stride, and that result may be passed on
    // to here.
    if (buffer)
        GetGfxDevice()->DeleteBuffer(buffer);
}

void UpdateBufferRanges(GfxBuffer* buffer, const GfxBufferRange* ranges, int32_t count, int32_t begin, int32_t end)
{
    // An empty update never reaches the device. The bounds are cast to size_t, so neither may be
    // negative.
    if (buffer && count > 0)
        GetGfxDevice()->UpdateBufferRanges(buffer, ranges, count, size_t(begin), size_t(end));
}

// Scripts pass an array of these, so the order and the size of the fields have to agree with their
// struct.
struct VertexAttributeDesc
{
    uint32_t attribute; // a ShaderChannel
    uint32_t format;
    uint32_t dimension;
    uint32_t stream;
};

// Attributes are packed without gaps in the order in which they are given. If the first has three
// components of 4 bytes, it lies at offset 0 and the next one at 12.
void* GetVertexDeclaration(std::span<const VertexAttributeDesc> attributes)
{
    VertexChannelLayout layout;
    uint32_t offset = 0;
    for (const VertexAttributeDesc& attribute : attributes)
    {
        // An unknown channel would index past the end of the layout. It is skipped and takes up no
        // room, so the next attribute gets its offset.
        if (attribute.attribute >= kShaderChannelCount)
            continue;
        ChannelInfo& channel = layout.channels[attribute.attribute];
        channel.stream = uint8_t(attribute.stream);
        // Offsets are kept in 8 bits, so every attribute has to begin within the first 256 bytes.
        channel.offset = uint8_t(offset);
        channel.format = VertexAttributeFormat(attribute.format);
        channel.dimension = attribute.dimension & 15;
        offset += GetVertexFormatSize(attribute.format) * attribute.dimension;
    }
    return GetGfxDevice()->GetVertexDeclaration(layout, kPanelVertices);
}

// --- Drawing ---

/// A range of triangles that scripts draw. Their indices have 16 bits.
struct DrawBufferRange
{
    // This counts indices, not bytes; DrawRanges converts it.
    uint32_t firstIndex;
    uint32_t indexCount;
    uint32_t firstVertex;
    uint32_t vertexCount;
};

// Converts the ranges to the device's own records in an array on the stack, one batch after
// another, so that any number of them needs no heap memory. 600 ranges are drawn in batches of
// 256, 256 and 88. If there are none, only the profiler hears of the call.
void DrawRanges(GfxBuffer* indexBuffer, GfxBuffer* const* streams, int32_t streamCount, const DrawBufferRange* ranges,
                int32_t rangeCount, void* declaration)
{
    constexpr int32_t kMostAtOnce = 256;
    const ProfilerMarker::AutoSample sample(s_DrawRanges);
    GfxDevice& device = *GetGfxDevice();
    // Unlike the sample above, which ends with its scope, this event is ended by hand, so the
    // function must not return before EndProfileEvent.
    device.BeginProfileEvent(&s_DrawRanges, 0);
    DrawBuffersRange draws[kMostAtOnce];
    while (rangeCount > 0)
    {
        const int32_t count = std::min(rangeCount, kMostAtOnce);
        std::transform(ranges, ranges + count, draws,
                       [](const DrawBufferRange& range)
                       {
                           // The device wants the start in bytes: a range that begins at index 300
                           // begins at byte 600.
                           return DrawBuffersRange{.firstIndexByte = range.firstIndex * uint32_t(sizeof(uint16_t)),
                                                   .indexCount = range.indexCount,
                                                   .firstVertex = range.firstVertex,
                                                   .vertexCount = range.vertexCount,
                                                   .instanceCount = 1};
                       });
        // The next batch overwrites the array, so nothing may hold on to its address after this
        // call.
        device.DrawBuffersWithArgs(indexBuffer, sizeof(uint16_t), streams, nullptr, uint16_t(streamCount), draws,
                                   uint32_t(count), static_cast<VertexDeclaration*>(declaration));
        ranges += count;
        rangeCount -= count;
    }
    device.EndProfileEvent(&s_DrawRanges);
}

void SetPropertyBlock(Held<ShaderPropertySheet> properties)
{
    if (!properties)
        return;
    // Textures have to be restored first, because the next call hands the sheet to the device as
    // it is then.
    RestoreUnloadedTextures(*properties);
    GetGfxDevice()->SetShaderPropertiesCopied(*properties);
}

void SetVectorArray(Held<ShaderPropertySheet> properties, uint32_t name, const Vector4f* vectors, int32_t count)
{
    // A missing or empty array leaves the sheet as it was; it does not clear an earlier value. The
    // count is checked before the cast, which would make a negative one huge.
    if (properties && vectors && count > 0)
        properties->SetArray(FastPropertyName(name), kShaderPropVector, vectors, uint32_t(count));
}

// Wraps the request of a script in a renderer and adds it to the camera with the given instance
// ID. The data is copied, so the script's memory has to last only for this call. The unnamed
// number belongs to the signature that scripts call and is not read.
void RegisterIntermediateRenderer(Camera* camera, Material* material, const Matrix4x4f& matrix, const AABB& bounds,
                                  int32_t layer, int32_t shadowCastingMode, bool receivesShadows, int32_t order,
                                  uint64_t, int32_t callbacks, const void* userData, int32_t userDataSize)
{
    if (!camera)
        return;
    const RenderParams params{.material = Object::PointerToID(material),
                              .layer = uint32_t(layer),
                              .shadowCastingMode = uint32_t(shadowCastingMode),
                              .receivesShadows = receivesShadows};
    // No pointer to the new renderer is kept here. Only the low 16 bits of the order survive, so
    // 65536 would become 0, and a negative data size counts as no data.
    AddIntermediateRenderer(new UIRIntermediateRenderer(params, matrix, bounds, uint16_t(order), uint32_t(callbacks),
                                                        userData, size_t(std::max(userDataSize, 0))),
                            camera->GetInstanceID());
}

bool HasMappedBufferRange()
{
    // Only the OpenGL devices depend on a capability that is known at run time; all others answer
    // true.
    switch (GetGfxDevice()->GetRenderer())
    {
    case kGfxDeviceOpenGLES2:
    case kGfxDeviceOpenGLES3:
    case kGfxDeviceOpenGLCore:
        return GetGraphicsCaps().m_HasPreMappedBuffers;
    default:
        return true;
    }
}

/// Waits until the render thread has done all that it was given.
void SyncRenderThread()
{
    GfxDevice& device = *GetGfxDevice();
    device.Flush();
    // The fence goes in behind the work that was given before, so once it has passed, that work is
    // done as well.
    device.WaitOnCPUFence(device.InsertCPUFence());
}
} // namespace

void BindRendererCalls()
{
    BindInternalCall<&AllocateBuffer>(UTILITY "::AllocateBuffer");
    BindInternalCall<&FreeBuffer>(UTILITY "::FreeBuffer");
    BindInternalCall<&UpdateBufferRanges>(UTILITY "::UpdateBufferRanges");
    BindInternalCall<&GetVertexDeclaration>(UTILITY "::GetVertexDeclaration");
    BindInternalCall<&DrawRanges>(UTILITY "::DrawRanges");
    BindInternalCall<&SetPropertyBlock>(UTILITY "::SetPropertyBlock");
    BindInternalCall<&SetVectorArray>(UTILITY "::SetVectorArray");
    BindInternalCall<&RegisterIntermediateRenderer>(UTILITY "::RegisterIntermediateRenderer_Injected");
    // The lambdas here look up the device at each call, not once when they are bound.
    BindInternalCall(UTILITY "::SetScissorRect_Injected",
                     [](const RectInt& rect) { GetGfxDevice()->SetScissorRect(rect); });
    BindInternalCall(UTILITY "::DisableScissor", [] { GetGfxDevice()->DisableScissor(); });
    BindInternalCall(UTILITY "::IsScissorEnabled", [] { return GetGfxDevice()->IsScissorEnabled(); });
    BindInternalCall(UTILITY "::CreateStencilState_Injected",
                     [](const GfxStencilState& state) { return GetGfxDevice()->CreateStencilState(state); });
    BindInternalCall(UTILITY "::SetStencilState", [](const DeviceStencilState* state, int32_t reference)
                     { GetGfxDevice()->SetStencilState(state, reference); });
    BindInternalCall(UTILITY "::GetActiveViewport_Injected", [] { return GetGfxDevice()->GetViewport(); });
    // The return type is written out so that scripts get a plain Matrix4x4f, whatever type the
    // device returns.
    BindInternalCall(UTILITY "::GetQuarnProjectionMatrix_Injected",
                     []() -> Matrix4x4f { return GetGfxDevice()->GetProjectionMatrix(); });
    BindInternalCall(UTILITY "::GetDeviceProjectionMatrix_Injected",
                     []() -> Matrix4x4f { return GetGfxDevice()->GetDeviceProjectionMatrix(); });
    BindInternalCall<&HasMappedBufferRange>(UTILITY "::HasMappedBufferRange");
    // Scripts keep the returned number and either poll it with CPUFencePassed or block on it with
    // WaitForCPUFencePassed.
    BindInternalCall(UTILITY "::InsertCPUFence", [] { return GetGfxDevice()->InsertCPUFence(); });
    BindInternalCall(UTILITY "::CPUFencePassed",
                     [](uint32_t fence) { return GetGfxDevice()->HasCPUFencePassed(fence); });
    BindInternalCall(UTILITY "::WaitForCPUFencePassed", [](uint32_t fence) { GetGfxDevice()->WaitOnCPUFence(fence); });
    BindInternalCall<&SyncRenderThread>(UTILITY "::SyncRenderThread");
    // Both names are bound to functions that do nothing, so scripts can call them at no more than
    // the cost of the call.
    BindInternalCall(UTILITY "::ProfileDrawChainBegin", [] {});
    BindInternalCall(UTILITY "::ProfileDrawChainEnd", [] {});
    BindInternalCall<&SetUIRendererEventsWanted>(UTILITY "::NotifyOfUIREvents");
    BindInternalCall<&CurrentThread::IsMainThread>(UTILITY "::DebugIsMainThread");
}
