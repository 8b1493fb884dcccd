/*
 * Draws one texture over another as a textured quad, in a render pass of its own. PrepareBlitter
 * comes first: it builds the functions and buffers once per device and a pipeline when the
 * target's pixel format changes, and leaves the target in m_Target. BlitTexture then takes that
 * pipeline and target, turns the chosen slice and level of the source into a plain 2D view, and
 * draws it. BlitTextureID finds the texture behind an ID and hands it on.
 */
#include "Platform/Metal/Draws/MetalBlitter.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Programs/MetalLibrary.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"
#include "Platform/Metal/Shaders/Blit.metal.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <utility>

namespace
{
// The top left corner, (-1, 1), reads from (0, 0), because y points up in clip space and down in
// textures. The four floats of a row must match the Float4 attribute and the stride in
// CreatePipeline.
constexpr float kVertices[][4] = {{-1, 1, 0, 0}, {-1, -1, 0, 1}, {1, -1, 1, 1}, {1, 1, 1, 0}}; // place, source
constexpr uint16_t kIndices[] = {0, 1, 2, 2, 3, 0};

/// A rectangle in the middle of the target, as large as that allows. Empty when the source is.
RectInt FitRectangle(const Gpu::Extent& source, const Gpu::Extent& target)
{
    const uint64_t sw = source.width, sh = source.height, tw = target.width, th = target.height;
    if (sw == 0 || sh == 0)
        return {};
    // Cross-multiplying compares the two shapes without a division, in 64 bits so that the
    // products fit. For 1920x1080 into 1000x1000, 1920000 < 1080000 is false, so the width stays
    // 1000, the height becomes 562 and y becomes 219.
    const bool isTaller = th * sw < tw * sh;
    const int width = int(isTaller ? th * sw / sh : tw);
    const int height = int(isTaller ? th : tw * sh / sw);
    return {(int(tw) - width) / 2, (int(th) - height) / 2, width, height};
}

/// A plain picture of one slice and level. Null for textures that have none.
Gpu::Ref<Gpu::Texture> GetPlainView(Gpu::Texture* texture, uint32_t slice, uint32_t level)
{
    switch (texture->GetType())
    {
    case Gpu::TextureType::Type2D:
    case Gpu::TextureType::Type2DArray:
    case Gpu::TextureType::Cube:
    case Gpu::TextureType::CubeArray:
        break;
    default:
        return {};
    }
    // Such a texture already is what the shader reads, so it needs no view.
    if (texture->GetType() == Gpu::TextureType::Type2D && slice == 0 && level == 0)
        return texture;
    return texture->NewTextureView(texture->GetPixelFormat(), Gpu::TextureType::Type2D, {level, 1}, {slice, 1});
}
} // namespace

bool MetalBlitter::CreateShader()
{
    const Gpu::Ref<Gpu::Library> library = CompileMetalLibrary(kBlitShader);
    if (!library)
        return false;
    m_VertexFunction = GetLibraryFunction(*library, "vprog");
    m_FragmentFunction = GetLibraryFunction(*library, "fshader");
    // PrepareBlitter treats the lack of any one of these four objects as a failure of the whole
    // shader.
    m_Vertices = NewMetalBuffer(kVertices, sizeof(kVertices), Gpu::kStorageModeManaged);
    m_Indices = NewMetalBuffer(kIndices, sizeof(kIndices), Gpu::kStorageModeManaged);
    return m_VertexFunction && m_FragmentFunction && m_Vertices && m_Indices;
}

void MetalBlitter::CreatePipeline(Gpu::PixelFormat format)
{
    const PlayerSettings* const settings = GetPlayerSettingsPtr();
    Gpu::RenderPipelineDescriptor descriptor;
    descriptor.label = "Final Blit";
    descriptor.vertexFunction = m_VertexFunction;
    descriptor.fragmentFunction = m_FragmentFunction;
    descriptor.vertexDescriptor.attributes[0] = {Gpu::VertexFormat::Float4, 0, 0};
    descriptor.vertexDescriptor.layouts[0] = {sizeof(kVertices[0]), Gpu::StepFunction::PerVertex, 1};
    descriptor.colorAttachments[0].pixelFormat = format;
    descriptor.colorAttachments[0].isBlendingEnabled = settings && settings->preserveFramebufferAlpha;
    std::optional<Gpu::Error> error;
    // BlitTexture draws nothing while m_Pipeline is null.
    m_Pipeline = m_Device->NewRenderPipelineState(descriptor, error);
    if (error)
        ReportMetalError("pipeline state", *error);
}

bool MetalBlitter::PrepareBlitter(Gpu::Texture* target)
{
    // What the old device made cannot be used with the new one. Resetting the whole object also
    // empties m_Target, so the code below finds no previous target and creates a pipeline.
    if (m_Device != GetMetalDevice())
    {
        *this = {};
        m_Device = GetMetalDevice();
        // A null vertex function marks the failure. As m_Device is already set, later calls return
        // false at once and do not compile again.
        if (!CreateShader())
            m_VertexFunction = nullptr;
    }
    if (!m_VertexFunction)
        return false;
    // The old target is held here until its format has been compared. The pipeline depends on the
    // target by its pixel format alone, so a target of another size but the same format keeps it.
    const Gpu::Ref<Gpu::Texture> previous = std::exchange(m_Target, target);
    if (!previous || previous->GetPixelFormat() != target->GetPixelFormat())
        CreatePipeline(target->GetPixelFormat());
    return true;
}

void MetalBlitter::BlitTexture(GfxDeviceMetalBase* device, Gpu::CommandBuffer* commands, Gpu::Texture* source,
                               const MetalBlitOptions& options)
{
    const Gpu::Ref<Gpu::Texture> view = GetPlainView(source, options.sourceSlice, options.sourceLevel);
    if (!view || !m_Pipeline)
        return;
    Gpu::RenderPassDescriptor pass;
    Gpu::ColorAttachment& target = pass.colorAttachments[0];
    target.texture = m_Target;
    target.slice = options.targetSlice;
    target.level = options.targetLevel;
    target.storeAction = Gpu::StoreAction::Store;
    const Gpu::Extent targetSize = GetLevelSize(*m_Target, options.targetLevel);
    RectInt rect = {0, 0, int(targetSize.width), int(targetSize.height)};
    const RectInt whole = rect;
    if (options.keepsAspect)
        rect = FitRectangle({view->GetWidth(), view->GetHeight()}, targetSize);
    // A clear is asked for when the rectangle leaves a part of the target uncovered.
    if (rect != whole)
        target.loadAction = Gpu::LoadAction::Clear;

    Gpu::Ref<Gpu::RenderCommandEncoder> encoder;
    if (device)
    {
        // A Metal command buffer can have one open encoder at a time, so the current one must end
        // before this pass begins.
        device->EndRenderEncoding();
        device->GetContext().BeginRenderEncoder(pass);
        encoder = device->GetContext().GetRenderEncoder();
    }
    else
        encoder = commands->NewRenderCommandEncoder(pass);
    if (!encoder)
        return;
    // The quad always spans the whole of clip space, so it is the viewport that shrinks it to the
    // rectangle.
    if (rect != whole)
        encoder->SetViewport({double(rect.x), double(rect.y), double(rect.width), double(rect.height)});
    encoder->SetRenderPipelineState(m_Pipeline);
    encoder->SetCullMode(Gpu::CullMode::None);
    encoder->SetBuffer(Gpu::Stage::Vertex, m_Vertices, 0, 0);
    encoder->SetTexture(Gpu::Stage::Fragment, view, 0);
    encoder->DrawIndexedPrimitives(Gpu::PrimitiveType::Triangle, std::size(kIndices), Gpu::IndexType::UInt16, m_Indices,
                                   0);
    if (device)
        device->GetContext().EndPassEncoders();
    else
        encoder->EndEncoding();
}

void MetalBlitter::BlitTextureID(GfxDeviceMetalBase& device, TextureID source, bool keepsAspect)
{
    const MetalTextureRecord* const record = GetTextureRecord(source);
    // The target is the one from the last PrepareBlitter. The command buffer may be null, because
    // BlitTexture doesn't use it when it has a device.
    if (record && record->GetPixels())
        BlitTexture(&device, nullptr, record->GetPixels(), {.keepsAspect = keepsAspect});
}
