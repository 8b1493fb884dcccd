/*
 * Clears render targets, draws a quad over the screen, corrects the load and store actions of
 * memoryless surfaces and picks the mode of single-pass stereo. Clear uses the device's own clear
 * where that reaches the right area and otherwise ClearByDrawing, which draws quads with a hidden
 * material. FillScreenQuad and DrawScreenQuad belong together: the first leaves four vertices in
 * the device's shared dynamic buffer and the second draws them, so no other use of that buffer may
 * come between.
 */
#include "Runtime/Graphics/GraphicsHelper.h"

#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <algorithm>

// --- Clearing ---

namespace
{
bool CoversTarget(GfxDevice& device, const RectInt& viewport)
{
    // A negative level counts as 0. A target 1024 wide has 128 at level 3, and one 4 wide would
    // have 4 >> 3 = 0, which is raised to 1.
    const int32_t mip = std::max(device.GetActiveMipLevel(), 0);
    const int32_t width = std::max(int32_t(device.GetCurrentTargetWidth()) >> mip, 1);
    const int32_t height = std::max(int32_t(device.GetCurrentTargetHeight()) >> mip, 1);
    return viewport == RectInt(0, 0, width, height);
}

/// One pass for each set of GfxClearFlags.
Material* GetClearMaterial()
{
    // The clear flags serve directly as the pass index, so there has to be a pass for each number
    // from 0 to kGfxClearAll.
    constexpr int32_t kPassCount = kGfxClearAll + 1;
    static int32_t s_Material = 0; // an instance ID: the object may go
    auto* material = dynamic_object_cast<Material>(Object::FindLoaded(s_Material));
    Shader* shader = material ? nullptr : GetShaderNameRegistry().FindShader("Hidden/InternalClear");
    if (shader)
    {
        material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
        s_Material = material->GetInstanceID();
    }
    // A material with another number of passes is refused, since the flags could then select a
    // wrong pass or none. ClearByDrawing draws nothing in that case.
    return material && material->GetPassCount() == kPassCount ? material : nullptr;
}

void DrawClearQuad(GfxDevice& device, uint32_t channels, const ColorRGBAf& color, float depth)
{
    constexpr float kNear = 1, kFar = -100;
    // Maps depth 0 to 1, depth 0.5 to -49.5 and depth 1 to -100. The clamp keeps a depth outside 0
    // to 1 within the same range.
    const float z = std::clamp(kNear - (kNear - kFar) * depth, kFar, kNear);
    const Vector3f corners[] = {{0, 0, z}, {0, 1, z}, {1, 1, z}, {1, 0, z}};
    device.ImmediateBegin(kPrimitiveQuads, channels);
    device.ImmediateColor(color.r, color.g, color.b, color.a);
    device.ImmediateVertices(corners, nullptr, nullptr, 4);
    device.ImmediateEnd();
}

/// Clears what the device cannot clear by itself.
void ClearByDrawing(GfxDevice& device, uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil)
{
    Material* material = GetClearMaterial();
    if (!material)
        return;
    // Both objects put the state back when they leave scope, so the early returns below need no
    // clean-up of their own.
    const SavedDeviceMatrices saved(device);
    const StereoStateScope savedEyes(device);
    LoadFullScreenOrthoMatrix(device);
    if (device.GetSinglePassStereo() != kSinglePassStereoNone)
        LoadFullScreenOrthoMatrixStereo(device);
    device.SetWorldMatrix(Matrix4x4f::identity);
    const uint32_t channels = material->SetPass(int32_t(clearFlags & kGfxClearAll));
    if (channels == Material::kCannotBeSet)
        return;
    // Comes after SetPass, because the state of the pass would otherwise replace this one. Replace
    // writes the reference value, on both faces, so that the winding of the quad does not matter.
    if (clearFlags & kGfxClearStencil)
    {
        GfxStencilState state = {.enabled = true};
        state.front.passOp = state.back.passOp = kStencilOpReplace;
        device.SetStencilState(device.CreateStencilState(state), int32_t(stencil));
    }

    RenderTargetSetup targets;
    targets.colorCount = uint32_t(device.GetActiveRenderSurfaces(targets.color, &targets.depth));
    targets.mipLevel = device.GetActiveMipLevel();
    targets.cubeFace = device.GetActiveCubeFace();
    targets.depthSlice = device.GetActiveDepthSlice();
    const RenderSurfaceBase* first = targets.colorCount > 0 ? targets.color[0] : targets.depth;
    const bool reachesAllSlices = device.GetSinglePassStereo() == kSinglePassStereoInstancing;
    // Several slices are drawn one by one only if all are bound and instanced stereo does not
    // reach them by itself. Two colour targets with 3 slices each take 6 quads.
    const int32_t sliceCount = targets.depthSlice == kAllDepthSlices && first && !reachesAllSlices ? first->depth : 1;
    if (targets.colorCount <= 1 && sliceCount <= 1)
    {
        DrawClearQuad(device, channels, color, depth);
        return;
    }
    // A shader draws into the first target and a single slice.
    const RectInt viewport = device.GetViewport();
    // Runs once even without a colour target, to clear depth or stencil alone; colorCount then
    // stays 0 below. With several colour targets the shared depth is written repeatedly, with the
    // same value.
    for (uint32_t i = 0; i < std::max(targets.colorCount, 1U); ++i)
        for (int32_t slice = 0; slice < sliceCount; ++slice)
        {
            RenderTargetSetup single = targets;
            single.colorCount = std::min(targets.colorCount, 1U);
            single.color[0] = targets.color[i];
            single.depthSlice = sliceCount > 1 ? slice : targets.depthSlice;
            device.SetRenderTargets(single);
            // Set again after each change of targets, so that the quad stays within the area the
            // caller asked for.
            device.SetViewport(viewport);
            DrawClearQuad(device, channels, color, depth);
        }
    device.SetRenderTargets(targets);
    device.SetViewport(viewport);
}
} // namespace

void GraphicsHelper::Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil)
{
    GfxDevice* device = GetGfxDevice();
    if (!device)
        return;
    const GraphicsCaps& caps = GetGraphicsCaps();
    const RectInt viewport = device->GetViewport();
    const bool coversTarget = CoversTarget(*device, viewport);
    const bool isSingleEye =
        device->GetSinglePassStereo() != kSinglePassStereoNone && device->GetStereoActiveEye() != kStereoActiveEyeBoth;
    const bool isSideBySide = device->GetSinglePassStereo() == kSinglePassStereoSideBySide;
    const bool isWholeCleared = coversTarget || isSideBySide; // the viewport is one eye's, and the target is for both
    // Drawing is needed if only a part is to be cleared and the device cannot limit its clear with
    // a scissor, if one eye of a single-pass target is active, or if the device clears by drawing
    // in general.
    const bool isDrawn = (!isWholeCleared && !caps.m_HasScissoredClear) || isSingleEye || caps.m_ClearsByDrawing;
    const auto clear = [&]
    {
        if (isDrawn)
            ClearByDrawing(*device, clearFlags, color, depth, stencil);
        else
            device->Clear(clearFlags, color, depth, stencil);
    };
    // A scissor left from earlier would cut the device's clear down to a part of the shared
    // target.
    if (isSideBySide && !isDrawn)
        device->DisableScissor();
    if (isWholeCleared)
        return clear();
    // The old state has to be read before the viewport becomes the scissor. That rectangle is what
    // confines a device clear to the viewport.
    const bool hadScissor = device->IsScissorEnabled();
    const RectInt scissor = device->GetScissorRect();
    device->SetScissorRect(viewport);
    clear();
    if (hadScissor)
        device->SetScissorRect(scissor);
    else
        device->DisableScissor();
}

// --- The quad ---

static StaticVertexFormat s_QuadFormat(1 << kChannelPosition | 1 << kChannelTexCoord0);

bool FillScreenQuad(GfxDevice& device, bool flip, const Rectf& textureRect)
{
    struct Vertex
    {
        // Order and types must match s_QuadFormat: three floats of position, then two of texture
        // coordinates.
        Vector3f position;
        Vector2f texCoord;
    };
    DynamicVBO& vbo = device.GetDynamicVBO();
    DynamicVBO::Chunk chunk;
    // If no chunk is available nothing is written, and the caller must not go on to
    // DrawScreenQuad.
    if (!vbo.GetChunk(sizeof(Vertex), 4, 0, 0, kPrimitiveQuads, chunk))
        return false;
    constexpr float kDepth = 0.1F;
    const float left = textureRect.x, right = textureRect.x + textureRect.width;
    float bottom = textureRect.y, top = textureRect.y + textureRect.height;
    // Only the vertical coordinates change places: a rectangle from 0 to 1 then has 1 at the
    // bottom and 0 at the top.
    if (flip)
        std::swap(bottom, top);
    const Vertex vertices[] = {{{0, 0, kDepth}, {left, bottom}},
                               {{0, 1, kDepth}, {left, top}},
                               {{1, 1, kDepth}, {right, top}},
                               {{1, 0, kDepth}, {right, bottom}}};
    std::copy(std::begin(vertices), std::end(vertices), static_cast<Vertex*>(chunk.vertices));
    vbo.ReleaseChunk(4, 0);
    return true;
}

void DrawScreenQuad(GfxDevice& device, uint32_t channels)
{
    bool usesDefaultStream = false;
    // Sets usesDefaultStream as well, so it has to run before DrawChunk reads that flag.
    VertexDeclaration* declaration = s_QuadFormat->GetVertexDeclaration(device, channels, usesDefaultStream);
    device.GetDynamicVBO().DrawChunk(declaration, usesDefaultStream);
}

// --- Load and store actions ---

namespace
{
void ResolveMemoryless(const RenderSurfaceBase* surface, GfxLoadAction& load, GfxStoreAction& store)
{
    // Other surfaces keep their actions. The contents of a memoryless one exist only during the
    // pass, so there is nothing to load and nowhere to store.
    if (!surface || !(surface->flags & kSurfaceCreateMemoryless))
        return;
    const GraphicsCaps& caps = GetGraphicsCaps();
    const char* kind = surface->isColor ? "color" : "depth";
    const auto warn = [kind](const char* format) { LogStringOnce(core::Format(format, kind), kWarning); };
    if (load == kGfxLoad)
    {
        load = kGfxLoadDontCare;
        warn("Ignoring %s surface load action as it is memoryless");
    }
    // The resolve goes to another surface and can stay; only the store is dropped.
    if (store == kGfxStoreAndResolve)
    {
        store = kGfxStoreResolve;
        warn("Ignoring MSAA %s surface store action as it is memoryless");
    }
    else if (store == kGfxStore)
    {
        const bool hasSamples = surface->samples > 1 && !(surface->flags & kSurfaceCreateNeverResolve);
        if (caps.m_HasMemorylessMSAA && hasSamples)
        {
            // Several samples are resolved instead of stored, without a warning; depth needs its
            // own capability for that. If the device lacks the capability, the store action stays
            // as it was.
            if (caps.m_HasStoreAndResolveAction && (surface->isColor || caps.m_HasMultiSampleResolveDepth))
                store = kGfxStoreResolve;
            return;
        }
        store = kGfxStoreDontCare;
        warn("Ignoring %s surface store action as it is memoryless");
    }
}
} // namespace

void ResolveMemorylessActions(RenderTargetSetup& setup)
{
    // Changes the setup in place, so it has to run before the setup is given to the device.
    for (uint32_t i = 0; i < setup.colorCount; ++i)
        ResolveMemoryless(setup.color[i], setup.colorLoadActions[i], setup.colorStoreActions[i]);
    ResolveMemoryless(setup.depth, setup.depthLoadAction, setup.depthStoreAction);
}

SinglePassStereo GetSinglePassStereoModeForRenderingPath(StereoRenderingPath path)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (path == kStereoSinglePass)
        return caps.m_MultiviewKind;
    // Instancing sends each instance to its eye's slice from the vertex shader. A device that
    // cannot do so gets no single-pass mode at all.
    return path == kStereoSinglePassInstanced && caps.m_HasRenderTargetArrayIndexFromVertexShader
               ? kSinglePassStereoInstancing
               : kSinglePassStereoNone;
}
