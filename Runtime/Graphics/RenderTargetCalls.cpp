#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/GraphicsFence.h"
#include "Runtime/Graphics/ColorGamut.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"
#include "Runtime/Graphics/ScriptingRenderBuffer.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <utility>

#define GRAPHICS "QuarnEngine.Graphics::"

// Calls that set render targets, and copy textures.

namespace
{
// --- Targets ---

using Buffers = std::span<const ScriptingRenderBuffer>;

struct TargetPart
{
    int32_t mipLevel;
    int32_t cubeFace;
    int32_t depthSlice;
};

/// Fills the setup with the surfaces of these buffers. Returns null if they can be drawn into together.
ScriptingExceptionPtr CheckTargets(const Buffers& colors, const ScriptingRenderBuffer& depth, RenderTargetSetup& setup)
{
    constexpr char kBadColor[] = "Graphics.SetRenderTarget called with bad color RenderBuffer.";
    if (colors.empty())
        return CreateArgumentException("Graphics.SetRenderTarget called with empty (or null) color RenderBuffer "
                                       "array.");
    setup.depth = GetDepthTarget(depth);
    if (!setup.depth)
        return CreateArgumentException("Graphics.SetRenderTarget called with bad depth RenderBuffer.");
    setup.colorCount = uint32_t(std::min<size_t>(colors.size(), kMaxSupportedRenderTargets));
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        const RenderSurfaceHandle color = setup.color[i] = GetColorTarget(colors[i]);
        if (!color)
            return CreateArgumentException("%s", kBadColor);
        if (color->isBackBuffer != setup.color[0]->isBackBuffer)
            return CreateArgumentException("Graphics.SetRenderTarget called with the color RenderBuffer array having "
                                           "both from-RT and from-Screen RenderBuffers.");
        if (color->isBackBuffer && !setup.depth->isBackBuffer)
            return CreateArgumentException("Graphics.SetRenderTarget called with color RenderBuffer from screen and "
                                           "depth RenderBuffer from RenderTexture");
        if (!color->isBackBuffer && setup.depth->isBackBuffer)
            return CreateArgumentException("Graphics.SetRenderTarget called with depth RenderBuffer from screen and "
                                           "color RenderBuffer from RenderTexture");
    }
    return nullptr;
}

/// How the contents begin and end. What is missing is loaded and stored.
struct GivenActions
{
    std::span<const int32_t> colorLoad;
    std::span<const int32_t> colorStore;
    int32_t depthLoad;
    int32_t depthStore;
};

/// Surfaces that live only within a pass have nothing to load, and cannot be stored.
bool IsMemorylessMisused(const RenderSurfaceBase& surface, GfxLoadAction load, GfxStoreAction store)
{
    const bool resolvesItself = surface.samples >= 2 && GetGraphicsCaps().m_HasMemorylessMSAA;
    return (surface.flags & kSurfaceCreateMemoryless) && (load == kGfxLoad || (!resolvesItself && store == kGfxStore));
}

/// Without actions, the actions hold that scripts have set on the surfaces, for this one time.
void SetTargets(const Buffers& colors, const ScriptingRenderBuffer& depth, const TargetPart& part,
                const GivenActions* given, ScriptingExceptionPtr* exception)
{
    RenderTargetSetup setup;
    if ((*exception = CheckTargets(colors, depth, setup)))
        return;
    const auto find = [](std::span<const int32_t> actions, size_t i) { return i < actions.size() ? actions[i] : 0; };
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        const RenderSurfaceBase& color = *setup.color[i];
        setup.colorLoadActions[i] = given ? GfxLoadAction(find(given->colorLoad, i)) : color.loadAction;
        setup.colorStoreActions[i] = given ? GfxStoreAction(find(given->colorStore, i)) : color.storeAction;
        if (IsMemorylessMisused(color, setup.colorLoadActions[i], setup.colorStoreActions[i]))
        {
            *exception = CreateArgumentException("Memoryless color RenderBuffer with index %d can't be used with "
                                                 "load/store action.",
                                                 i);
            return;
        }
    }
    setup.depthLoadAction = given ? GfxLoadAction(given->depthLoad) : setup.depth->loadAction;
    setup.depthStoreAction = given ? GfxStoreAction(given->depthStore) : setup.depth->storeAction;
    if (IsMemorylessMisused(*setup.depth, setup.depthLoadAction, setup.depthStoreAction))
    {
        *exception = CreateArgumentException("Memoryless depth RenderBuffer can't be used with load/store action.");
        return;
    }

    RenderTargetSetup built = RenderTexture::BuildRenderTargetSetup(setup.colorCount, setup.color, setup.depth,
                                                                    part.mipLevel, part.cubeFace, part.depthSlice, 0);
    if (given) // the surfaces keep theirs
    {
        for (uint32_t i = 0; i < setup.colorCount; ++i)
        {
            setup.color[i]->loadAction = std::exchange(built.colorLoadActions[i], setup.colorLoadActions[i]);
            setup.color[i]->storeAction = std::exchange(built.colorStoreActions[i], setup.colorStoreActions[i]);
        }
        setup.depth->loadAction = std::exchange(built.depthLoadAction, setup.depthLoadAction);
        setup.depth->storeAction = std::exchange(built.depthStoreAction, setup.depthStoreAction);
    }
    RenderTexture::ApplyRenderTargetSetup(built, RenderSurfaceRegistry::Find(setup.color[0]), 0);
}

void SetRTSimple(const ScriptingRenderBuffer& color, const ScriptingRenderBuffer& depth, int32_t mipLevel,
                 int32_t cubeFace, int32_t depthSlice, ScriptingExceptionPtr* exception)
{
    SetTargets({&color, 1}, depth, {mipLevel, cubeFace, depthSlice}, nullptr, exception);
}

void SetMRTSimple(Required<Buffers, "color"> colors, const ScriptingRenderBuffer& depth, int32_t mipLevel,
                  int32_t cubeFace, int32_t depthSlice, ScriptingExceptionPtr* exception)
{
    SetTargets(colors, depth, {mipLevel, cubeFace, depthSlice}, nullptr, exception);
}

void SetMRTFullSetup(Required<Buffers, "color"> colors, const ScriptingRenderBuffer& depth, int32_t mipLevel,
                     int32_t cubeFace, int32_t depthSlice, Required<std::span<const int32_t>, "colorLA"> colorLoad,
                     Required<std::span<const int32_t>, "colorSA"> colorStore, int32_t depthLoad, int32_t depthStore,
                     ScriptingExceptionPtr* exception)
{
    const GivenActions actions = {colorLoad, colorStore, depthLoad, depthStore};
    SetTargets(colors, depth, {mipLevel, cubeFace, depthSlice}, &actions, exception);
}

ScriptingRenderBuffer GetActiveColorBuffer()
{
    const RenderTexture* texture = RenderTexture::GetActive();
    return ScriptingRenderBuffer{Object::PointerToID(texture), GetGfxDevice()->GetActiveRenderColorSurface(0)};
}

ScriptingRenderBuffer GetActiveDepthBuffer()
{
    const RenderSurfaceHandle surface = GetGfxDevice()->GetActiveRenderDepthSurface();
    const RenderTexture* texture = RenderSurfaceRegistry::Find(surface);
    return ScriptingRenderBuffer{Object::PointerToID(texture), surface};
}

void BindTargets()
{
    BindInternalCall(GRAPHICS "Internal_SetNullRT", [] { RenderTexture::SetActive(nullptr); });
    BindInternalCall<&SetRTSimple>(GRAPHICS "Internal_SetRTSimple_Injected");
    BindInternalCall<&SetMRTSimple>(GRAPHICS "Internal_SetMRTSimple_Injected");
    BindInternalCall<&SetMRTFullSetup>(GRAPHICS "Internal_SetMRTFullSetup_Injected");
    // The surface may be a back buffer's, which no texture owns.
    BindInternalCall<&GetActiveColorBuffer>(GRAPHICS "GetActiveColorBuffer_Injected");
    BindInternalCall<&GetActiveDepthBuffer>(GRAPHICS "GetActiveDepthBuffer_Injected");
}

// --- Random writes ---

void SetRandomWriteBuffer(int32_t index, Required<GraphicsBuffer, "uav"> buffer, bool keepsCounter)
{
    if (!keepsCounter)
        buffer->SetCounterValue(0);
    GetGfxDevice()->SetRandomWriteTargetBuffer(index, buffer->GetBufferID());
}

void SetRandomWriteTargetRT(int32_t index, RenderTexture* texture, ScriptingExceptionPtr* exception)
{
    if (texture && !texture->GetEnableRandomWrite())
        *exception = CreateArgumentException("uav RenderTexture must have random write enabled");
    else
        GetGfxDevice()->SetRandomWriteTargetTexture(index, texture && texture->Create() ? texture->GetTextureID()
                                                                                        : kNoTextureID);
}

void BindRandomWrites()
{
    BindInternalCall<&SetRandomWriteTargetRT>(GRAPHICS "Internal_SetRandomWriteTargetRT");
    BindInternalCall<&SetRandomWriteBuffer>(GRAPHICS "Internal_SetRandomWriteTargetBuffer");
    BindInternalCall<&SetRandomWriteBuffer>(GRAPHICS "Internal_SetRandomWriteTargetGraphicsBuffer");
    BindInternalCall(GRAPHICS "ClearRandomWriteTargets", [] { GetGfxDevice()->ClearRandomWriteTargets(); });
}

// --- Fences ---

GraphicsFence* CreateFence(int32_t type, int32_t stage)
{
    GraphicsFence* fence = GPUFencePool::CreateFence();
    if (fence)
        GetGfxDevice()->CreateGPUFence(fence, type, stage);
    return fence;
}

void WaitOnGPUFence(GraphicsFence* fence, int32_t stage)
{
    if (fence)
        GetGfxDevice()->WaitOnGPUFence(fence, stage);
}

uint32_t GetVersionNumber(GraphicsFence* fence, ScriptingExceptionPtr* exception)
{
    if (!fence)
        *exception = CreateNullReferenceExceptionFormat(
            "GPUFence internals are null, fence has not been initialised correctly see "
            "CommandBuffer.CreateGPUFence() or Graphics.CreateGPUFence()");
    return fence ? fence->GetVersion() : 0;
}

void BindFences()
{
    BindInternalCall<&CreateFence>(GRAPHICS "CreateGPUFenceImpl");
    BindInternalCall<&WaitOnGPUFence>(GRAPHICS "WaitOnGPUFenceImpl");
    BindInternalCall("QuarnEngine.Rendering.GraphicsFence::HasFencePassed_Internal", [](GraphicsFence* fence)
                     { return !GetGraphicsCaps().m_HasGPUFence || (fence && fence->HasPassed()); });
    BindInternalCall<&GetVersionNumber>("QuarnEngine.Rendering.GraphicsFence::GetVersionNumber");
}

// --- Copies ---

bool CopyTextureSlice(Texture* source, int32_t sourceElement, int32_t sourceMip, Texture* destination,
                      int32_t destinationElement, int32_t destinationMip)
{
    return Graphics::CopyTextureSlice({source, sourceElement, sourceMip},
                                      {destination, destinationElement, destinationMip});
}

bool CopyTextureRegion(Texture* source, int32_t sourceElement, int32_t sourceMip, int32_t sourceX, int32_t sourceY,
                       int32_t width, int32_t height, Texture* destination, int32_t destinationElement,
                       int32_t destinationMip, int32_t destinationX, int32_t destinationY)
{
    return Graphics::CopyTextureRegion({source, sourceElement, sourceMip}, RectInt(sourceX, sourceY, width, height),
                                       {destination, destinationElement, destinationMip}, destinationX, destinationY);
}

void BindCopies()
{
    BindInternalCall<&Graphics::CopyTexture>(GRAPHICS "CopyTexture_Full");
    BindInternalCall<&Graphics::CopyTextureSliceAllMips>(GRAPHICS "CopyTexture_Slice_AllMips");
    BindInternalCall<&CopyTextureSlice>(GRAPHICS "CopyTexture_Slice");
    BindInternalCall<&CopyTextureRegion>(GRAPHICS "CopyTexture_Region");
    BindInternalCall<&Graphics::ConvertTexture>(GRAPHICS "ConvertTexture_Full");
    BindInternalCall<&Graphics::ConvertTextureSlice>(GRAPHICS "ConvertTexture_Slice");
    BindInternalCall(GRAPHICS "CopyBufferImpl",
                     [](Required<GraphicsBuffer, "source"> source, Required<GraphicsBuffer, "dest"> destination)
                     { GetGfxDevice()->CopyBuffer(source->GetBufferID(), destination->GetBufferID()); });
}

// --- Blits ---

int32_t GetAllSlices(const Texture* texture)
{
    return texture && texture->GetDimension() == kTexDim2DArray ? Graphics::kAllSlices : 0;
}

/// Copies each slice into the one of the same number.
void BlitSlices(const Texture* source, RenderTexture* destination, const Vector2f& scale, const Vector2f& offset)
{
    const int32_t count = source && destination ? std::min(source->GetSliceCount(), destination->GetSliceCount()) : 0;
    if (count <= 0)
        Graphics::BlitCopy(source, destination, Graphics::kAllSlices,
                           {.destinationSlice = GetAllSlices(destination), .scale = scale, .offset = offset});
    for (int32_t slice = 0; slice < count; ++slice)
        Graphics::BlitCopy(source, destination, slice, {.destinationSlice = slice, .scale = scale, .offset = offset});
    // Draws of a script over the copy are for both eyes, too.
    if (count > 1 && GetGfxDevice()->GetSinglePassStereo() != kSinglePassStereoNone)
        SetActiveForAllEyes(*destination);
}

using MaterialArgument = Required<Material, "mat">;

void BlitMaterial(const Texture* source, RenderTexture* destination, Material& material, int32_t pass, bool setsTarget,
                  int32_t destinationSlice)
{
    Graphics::Blit(source, destination, material,
                   {.pass = pass,
                    .flags = setsTarget ? uint32_t(Graphics::kBlitSetsTarget) : 0,
                    .destinationSlice = destinationSlice});
}

void Blit5(Texture* source, RenderTexture* destination, const Vector2f& scale, const Vector2f& offset,
           int32_t sourceSlice, int32_t destinationSlice)
{
    Graphics::BlitCopy(source, destination, sourceSlice,
                       {.destinationSlice = destinationSlice, .scale = scale, .offset = offset});
}

void BindBlits()
{
    static constexpr Vector2f kNoScale(1, 1), kNoOffset(0, 0);
    BindInternalCall(GRAPHICS "Blit2", [](Texture* source, RenderTexture* destination)
                     { BlitSlices(source, destination, kNoScale, kNoOffset); });
    BindInternalCall(GRAPHICS "Blit3",
                     [](Texture* source, RenderTexture* destination, int32_t sourceSlice, int32_t destinationSlice)
                     { Graphics::BlitCopy(source, destination, sourceSlice, {.destinationSlice = destinationSlice}); });
    BindInternalCall(GRAPHICS "Blit4_Injected",
                     [](Texture* source, RenderTexture* destination, const Vector2f& scale, const Vector2f& offset)
                     { BlitSlices(source, destination, scale, offset); });
    BindInternalCall<&Blit5>(GRAPHICS "Blit5_Injected");
    BindInternalCall(GRAPHICS "Internal_BlitMaterial5", [](Texture* source, RenderTexture* destination,
                                                           MaterialArgument material, int32_t pass, bool setsTarget)
                     { BlitMaterial(source, destination, material, pass, setsTarget, GetAllSlices(source)); });
    BindInternalCall(GRAPHICS "Internal_BlitMaterial6",
                     [](Texture* source, RenderTexture* destination, MaterialArgument material, int32_t pass,
                        bool setsTarget, int32_t destinationSlice)
                     { BlitMaterial(source, destination, material, pass, setsTarget, destinationSlice); });
    using Offsets = Required<std::span<const Vector2f>, "offsets">;
    BindInternalCall(GRAPHICS "Internal_BlitMultiTap4",
                     [](Texture* source, RenderTexture* destination, MaterialArgument material, Offsets offsets)
                     { Graphics::BlitMultiTap(source, destination, material, offsets, GetAllSlices(source)); });
    BindInternalCall(GRAPHICS "Internal_BlitMultiTap5",
                     [](Texture* source, RenderTexture* destination, MaterialArgument material, Offsets offsets,
                        int32_t destinationSlice)
                     { Graphics::BlitMultiTap(source, destination, material, offsets, destinationSlice); });
}

// --- Textures on the screen ---

struct DrawTextureArguments
{
    Rectf screenRect;
    Rectf sourceRect;
    int32_t leftBorder, rightBorder, topBorder, bottomBorder;
    ColorRGBAf borderColors[4];
    ColorRGBAf color;
    Vector4f borderWidths;
    Vector4f cornerRadii;
    uint8_t smoothCorners;
    int32_t pass;
    ScriptingObjectPtr texture;
    ScriptingObjectPtr material;
};
static_assert(sizeof(DrawTextureArguments) == 184);

void DrawTexture(const DrawTextureArguments& arguments)
{
    GUITexture gui = {
        .rect = arguments.screenRect,
        .texture = static_cast<const Texture*>(GetCachedPtrFromScriptingWrapper(arguments.texture)),
        .sourceRect = arguments.sourceRect,
        .borders = {arguments.leftBorder, arguments.rightBorder, arguments.topBorder, arguments.bottomBorder},
        .color = ColorRGBA32(arguments.color),
        .material = static_cast<Material*>(GetCachedPtrFromScriptingWrapper(arguments.material)),
        .pass = arguments.pass,
        .borderWidths = arguments.borderWidths,
        .cornerRadii = arguments.cornerRadii,
        .smoothCorners = arguments.smoothCorners != 0};
    for (int i = 0; i < 4; ++i)
        gui.borderColors[i] = ColorRGBA32(arguments.borderColors[i]);
    DrawGUITexture(gui);
}

void BindSettings()
{
    BindInternalCall(GRAPHICS "get_activeTier", [] { return GetGraphicsCaps().m_ActiveTier; });
    BindInternalCall(GRAPHICS "set_activeTier", [](int32_t tier) { GetGfxDevice()->SetCapsWord(uint32_t(tier)); });
    BindInternalCall(GRAPHICS "GetActiveColorGamut", [] { return int32_t(GetActiveColorGamut()); });
}

const CoreInternalCalls s_RenderTargetCalls(
    []
    {
        BindTargets();
        BindRandomWrites();
        BindFences();
        BindCopies();
        BindBlits();
        BindInternalCall<&DrawTexture>(GRAPHICS "Internal_DrawTexture");
        BindSettings();
    });
} // namespace
