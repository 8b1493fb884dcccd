/*
 * Gives scripts access to render textures and to the buffers in them, by binding native functions
 * to script names. A buffer in a script is just an instance ID and a surface pointer, made by
 * GetColorBuffer or GetDepthBuffer. The surface may be gone by the time a script uses it, so
 * GetLivingSurface checks the pair before the pointer is followed, while GetColorTarget and
 * GetDepthTarget ask the texture itself first. The object at the end ties the three binding
 * functions together.
 */
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"
#include "Runtime/Graphics/ScriptingRenderBuffer.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"

#include <bit>

#define RENDER_TEXTURE "QuarnEngine.RenderTexture"

// Returns the buffer's surface if it still exists, else null. The pointer is compared and looked
// up but not followed here, since its memory may have been freed.
RenderSurfaceHandle GetLivingSurface(const ScriptingRenderBuffer& buffer)
{
    GfxDevice& device = *GetGfxDevice();
    const bool isScreen =
        buffer.surface == device.GetBackBufferColorSurface() || buffer.surface == device.GetBackBufferDepthSurface();
    const RenderTexture* const owner = RenderSurfaceRegistry::Find(buffer.surface);
    // The ID guards against reused addresses: if a buffer names texture 10 and the surface now
    // found at that address belongs to texture 12, the result is null. The screen's surfaces are
    // let through without an owner.
    return isScreen || (owner && owner->GetInstanceID() == buffer.renderTexture) ? buffer.surface : nullptr;
}

// While the texture lives, its present surface is taken and the buffer's pointer is ignored, so a
// buffer fetched before the surfaces were made anew still works. Without a texture, as for the
// screen, the pointer has to pass GetLivingSurface.
RenderSurfaceHandle GetColorTarget(const ScriptingRenderBuffer& buffer)
{
    const RenderTexture* const texture = PPtr<RenderTexture>(buffer.renderTexture);
    return texture ? texture->GetColorSurface() : GetLivingSurface(buffer);
}

// Only the ID counts while the texture lives, so even a buffer from GetColorBuffer leads to the
// depth surface here.
RenderSurfaceHandle GetDepthTarget(const ScriptingRenderBuffer& buffer)
{
    const RenderTexture* const texture = PPtr<RenderTexture>(buffer.renderTexture);
    return texture ? texture->GetDepthSurface() : GetLivingSurface(buffer);
}

namespace
{
// Makes a getter out of a member pointer, for descriptor fields that are bound without a getter
// function. The lambda captures nothing, which is what lets it be a template argument of
// BindProperty.
template <auto kField>
constexpr auto kRead = [](RenderTexture& self) { return self.GetDescriptor().*kField; };
template <RenderTextureFlags kFlag>
constexpr auto kHasFlag = [](RenderTexture& self) { return self.GetDescriptor().HasFlag(kFlag); };

int32_t GetDepth(const RenderTexture& texture)
{
    return GetDepthBits(texture.GetDepthStencilFormat());
}
// Only the chosen format is kept, so GetDepth later reports the bits of that format, not the
// number passed in.
void SetDepth(RenderTexture& texture, int32_t bits)
{
    texture.SetDepthStencilFormat(GetDepthFormatForBits(bits));
}

// A power of two has one bit set: 256 passes, while 384 is 256 + 128 and fails. Zero has no bits
// and passes too. The casts are there because std::popcount takes unsigned types only.
bool GetIsPowerOfTwo(RenderTexture& self)
{
    return std::popcount(uint32_t(self.GetDataWidth())) <= 1 && std::popcount(uint32_t(self.GetDataHeight())) <= 1;
}

void SetRenderTextureDescriptor(RenderTexture& self, const RenderTextureDesc& desc)
{
    self.SetRenderTextureDesc(desc);
    self.SetCreatedFromScript();
}

void BindDescription()
{
    BindProperty<&RenderTexture::GetDataWidth, &RenderTexture::SetWidth>(RENDER_TEXTURE, "width");
    BindProperty<&RenderTexture::GetDataHeight, &RenderTexture::SetHeight>(RENDER_TEXTURE, "height");
    BindProperty<&RenderTexture::GetDimension, &RenderTexture::SetDimension>(RENDER_TEXTURE, "dimension");
    BindProperty<kRead<&RenderTextureDesc::volumeDepth>, &RenderTexture::SetVolumeDepth>(RENDER_TEXTURE, "volumeDepth");
    BindProperty<kRead<&RenderTextureDesc::antiAliasing>, &RenderTexture::SetAntiAliasing>(RENDER_TEXTURE,
                                                                                           "antiAliasing");
    BindProperty<kRead<&RenderTextureDesc::memorylessMode>, &RenderTexture::SetMemorylessMode>(RENDER_TEXTURE,
                                                                                               "memorylessMode");
    BindProperty<kRead<&RenderTextureDesc::stencilFormat>, &RenderTexture::SetStencilFormat>(RENDER_TEXTURE,
                                                                                             "stencilFormat");
    BindProperty<[](RenderTexture& self) { return self.GetDepthStencilFormat(); },
                 &RenderTexture::SetDepthStencilFormat>(RENDER_TEXTURE, "depthStencilFormat");
    BindProperty<&GetDepth, &SetDepth>(RENDER_TEXTURE, "depth");
    BindProperty<&RenderTexture::GetVRUsage, &RenderTexture::SetVRUsage>(RENDER_TEXTURE, "vrUsage");
    BindProperty<&RenderTexture::GetSRGB>(RENDER_TEXTURE, "sRGB");
    BindProperty<kHasFlag<kRTFlagMipMap>, &RenderTexture::SetUseMipMap>(RENDER_TEXTURE, "useMipMap");
    // Easy to mix up with the line above: SetMipMap goes with the flag for automatic generation,
    // SetUseMipMap with the flag for having mips at all.
    BindProperty<kHasFlag<kRTFlagAutoGenerateMips>, &RenderTexture::SetMipMap>(RENDER_TEXTURE, "autoGenerateMips");
    BindProperty<&RenderTexture::GetBindTextureMS, &RenderTexture::SetBindTextureMS>(RENDER_TEXTURE, "bindTextureMS");
    BindProperty<&RenderTexture::GetEnableRandomWrite, &RenderTexture::SetEnableRandomWrite>(RENDER_TEXTURE,
                                                                                             "enableRandomWrite");
    BindProperty<&RenderTexture::GetUseDynamicScale, &RenderTexture::SetUseDynamicScale>(RENDER_TEXTURE,
                                                                                         "useDynamicScale");
    BindInternalCall<&RenderTexture::GetColorFormat>(RENDER_TEXTURE "::GetColorFormat");
    BindInternalCall<&RenderTexture::SetColorFormat>(RENDER_TEXTURE "::SetColorFormat");
    BindInternalCall<&RenderTexture::SetMipMapCount>(RENDER_TEXTURE "::SetMipMapCount");
    BindInternalCall<&RenderTexture::SetShadowSamplingMode>(RENDER_TEXTURE "::SetShadowSamplingMode");
    BindInternalCall(RENDER_TEXTURE "::SetSRGBReadWrite",
                     [](RenderTexture& self, bool sRGB) { self.SetSRGBReadWrite(sRGB); });
    BindInternalCall<&GetIsPowerOfTwo>(RENDER_TEXTURE "::GetIsPowerOfTwo");
    BindInternalCall<&SetRenderTextureDescriptor>(RENDER_TEXTURE "::SetRenderTextureDescriptor_Injected");
    BindInternalCall<&RenderTexture::GetDescriptor>(RENDER_TEXTURE "::GetDescriptor_Injected");
}

// Makes the native object for a script's wrapper. It is bound as Internal_Create; the call bound
// as Create is another one, which makes the surfaces.
void Create(ScriptingObjectPtr wrapper)
{
    auto* texture = NewWithLabel<RenderTexture>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    texture->AllocateAndAssignInstanceID();
    // Reset comes before SetCreatedFromScript so that the defaults cannot undo the mark.
    // AwakeFromLoad is last, when the object has its ID, its values and its wrapper.
    texture->Reset();
    texture->SetCreatedFromScript();
    AttachManagedWrapper(wrapper, texture);
    texture->AwakeFromLoad(kAwakeInstantiated);
}

// The tests run in order and the first that fails sets the exception, which is handed back instead
// of thrown; nothing is converted then. The target is tested for null before its dimension is
// read.
void ConvertToEquirect(RenderTexture& self, RenderTexture* target, StereoEye eye, ScriptingExceptionPtr* exception)
{
    if (self.GetDimension() != kTexDimCube)
        *exception = CreateArgumentException("RenderTexture.ConvertToEquirect failed; source renderTexture dimension "
                                             "must be Cube.");
    else if (!target)
        *exception = CreateArgumentNullException("equirect");
    else if (target->GetDimension() != kTexDim2D)
        *exception = CreateArgumentException("RenderTexture.ConvertToEquirect failed; target renderTexture dimension "
                                             "must be 2D.");
    else
        self.ConvertToEquirect(*target, eye);
}

/// The draws of a script are for both eyes while these are drawn at once.
void Activate(RenderTexture* texture)
{
    // Null takes the plain way even in single-pass stereo, because SetActiveForAllEyes needs a
    // texture to refer to.
    if (texture && GetGfxDevice()->GetSinglePassStereo() != kSinglePassStereoNone)
        SetActiveForAllEyes(*texture);
    else
        RenderTexture::SetActive(texture);
}

ScriptingRenderBuffer GetColorBuffer(RenderTexture& self)
{
    // Surfaces are made on demand, so this has to come before the pointer is read. The ID goes
    // along with the pointer for GetLivingSurface to compare later.
    self.Create();
    return ScriptingRenderBuffer{self.GetInstanceID(), self.GetColorSurface()};
}

ScriptingRenderBuffer GetDepthBuffer(RenderTexture& self)
{
    self.Create();
    return ScriptingRenderBuffer{self.GetInstanceID(), self.GetDepthSurface()};
}

void SetGlobalShaderProperty(RenderTexture& self, const core::string* name)
{
    // Without a name nothing is set and no error is raised. Scale 1 and offset 0 leave texture
    // coordinates as they are.
    if (name)
        GetGlobalShaderProperties().sheet.SetTextureAndScaleOffset(FastPropertyName(name->c_str()), &self,
                                                                   Vector2f(1, 1), Vector2f(0, 0));
}

void BindOperations()
{
    BindInternalCall<&Create>(RENDER_TEXTURE "::Internal_Create");
    BindInternalCall(RENDER_TEXTURE "::Create",
                     [](RenderTexture& self) { return self.CreateSurfaces(nullptr, nullptr, true); });
    BindInternalCall<&RenderTexture::Release>(RENDER_TEXTURE "::Release");
    BindInternalCall<&RenderTexture::IsCreated>(RENDER_TEXTURE "::IsCreated");
    BindInternalCall(RENDER_TEXTURE "::GetActive", [] { return RenderTexture::GetActive(); });
    BindInternalCall<&Activate>(RENDER_TEXTURE "::SetActive");
    BindInternalCall<&GetColorBuffer>(RENDER_TEXTURE "::GetColorBuffer_Injected");
    BindInternalCall<&GetDepthBuffer>(RENDER_TEXTURE "::GetDepthBuffer_Injected");
    BindInternalCall<&RenderTexture::GetNativeDepthBufferPtr>(RENDER_TEXTURE "::GetNativeDepthBufferPtr");
    BindInternalCall<&RenderTexture::DiscardContents>(RENDER_TEXTURE "::DiscardContents");
    BindInternalCall(RENDER_TEXTURE "::MarkRestoreExpected", [](RenderTexture&) {}); // contents are always kept
    BindInternalCall<&RenderTexture::ResolveAA>(RENDER_TEXTURE "::ResolveAA");
    BindInternalCall<&RenderTexture::ResolveAATo>(RENDER_TEXTURE "::ResolveAATo");
    BindInternalCall<&RenderTexture::GenerateMips>(RENDER_TEXTURE "::GenerateMips");
    BindInternalCall<&ConvertToEquirect>(RENDER_TEXTURE "::ConvertToEquirect");
    BindInternalCall<&RenderTexture::SupportsStencil>(RENDER_TEXTURE "::SupportsStencil");
    BindInternalCall<&SetGlobalShaderProperty>(RENDER_TEXTURE "::SetGlobalShaderProperty");
    BindInternalCall(RENDER_TEXTURE "::GetTemporary_Internal_Injected", [](const RenderTextureDesc& desc)
                     { return RenderBufferManager::Get()->GetTempBufferFromDesc(desc); });
    BindInternalCall(RENDER_TEXTURE "::ReleaseTemporary",
                     [](RenderTexture* texture) { RenderBufferManager::Get()->ReleaseTempBuffer(texture); });
}

// --- Surfaces of their own ---

void SetLoadAction(const ScriptingRenderBuffer& self, GfxLoadAction action)
{
    // A buffer whose surface is gone is ignored. Unlike GetColorTarget, this does not move on to a
    // new surface of the same texture.
    if (RenderSurfaceHandle surface = GetLivingSurface(self))
        surface->loadAction = action;
}

void SetStoreAction(const ScriptingRenderBuffer& self, GfxStoreAction action)
{
    if (RenderSurfaceHandle surface = GetLivingSurface(self))
        surface->storeAction = action;
}

int32_t GetLoadAction(const ScriptingRenderBuffer& self)
{
    const RenderSurfaceBase* surface = GetLivingSurface(self);
    // Zero is also the answer for a dead surface, and a script cannot tell it from an action whose
    // value is 0.
    return surface ? int32_t(surface->loadAction) : 0;
}

int32_t GetStoreAction(const ScriptingRenderBuffer& self)
{
    const RenderSurfaceBase* surface = GetLivingSurface(self);
    return surface ? int32_t(surface->storeAction) : 0;
}

void BindRenderBuffer()
{
    BindInternalCall<&SetLoadAction>("QuarnEngine.RenderBuffer::SetLoadAction_Injected");
    BindInternalCall<&SetStoreAction>("QuarnEngine.RenderBuffer::SetStoreAction_Injected");
    BindInternalCall<&GetLoadAction>("QuarnEngine.RenderBuffer::GetLoadAction_Injected");
    BindInternalCall<&GetStoreAction>("QuarnEngine.RenderBuffer::GetStoreAction_Injected");
    // Gives out the address of the engine's surface object, or null once the surface is gone. The
    // return type is spelled out so that the handle becomes a plain void pointer.
    BindInternalCall("QuarnEngine.RenderBuffer::GetNativeRenderBufferPtr_Injected",
                     [](const ScriptingRenderBuffer& self) -> void* { return GetLivingSurface(self); });
}

// Nothing here uses this object by name; its constructor takes the function that does the binding,
// and without it none of the calls above would be bound.
const CoreInternalCalls s_RenderTextureCalls(
    []
    {
        BindDescription();
        BindOperations();
        BindRenderBuffer();
    });
} // namespace
