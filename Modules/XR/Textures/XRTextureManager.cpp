/*
 * Turns texture requests, which arrive from any thread through two ring buffers, into render
 * textures kept in a map by id. An id is handed out at once, but its texture exists only after
 * ProcessTextureRequests has run on the main thread. That call serves destructions first, then
 * puts textures that need a new number of samples ahead of the new requests, creates them one by
 * one and finally writes their native pointers into the descriptions. While one texture is made,
 * the plug-in's surfaces for it wait in m_NativeSurfaces, from which the device callbacks take
 * them.
 */
#include "Modules/XR/Textures/XRTextureManager.h"

#include "Modules/XR/Device/VRDeviceCallbacks.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/Console.h"

#include <algorithm>

static std::atomic<uint32_t> s_LastID; // of all displays

// Inserts a fence behind the work queued so far and blocks until it is passed. Whatever the render
// thread shares with this class may be changed afterwards.
static void WaitForRenderThread()
{
    GetGfxDevice()->WaitOnCPUFence(GetGfxDevice()->InsertCPUFence());
}

// --- Requests ---

XRTextureManager::XRTextureManager()
{
    m_CreateRequests.Initialize(4096);
    m_DestroyRequests.Initialize(256);
}

// Without room nothing is committed, so a message is either sent whole or not at all.
template <class T>
static bool Send(MessageRingBuffer& buffer, const T& message)
{
    const MessageRingBuffer::Message room = buffer.Reserve(sizeof message);
    if (room)
        buffer.Commit(room, &message);
    return bool(room);
}

bool XRTextureManager::RequestCreateTexture(const QuarnXRRenderTextureDesc& desc, uint32_t& id)
{
    PrintfConsole("%s\n", "RequestCreateTexture");
    // The atomic increment keeps two threads from getting the same id. A failed send uses up its
    // number: if 5 finds the buffer full, the next request gets 6, and the caller's id stays
    // untouched.
    const Request request = {++s_LastID, desc};
    if (!Send(m_CreateRequests, request))
        return false;
    id = request.id;
    return true;
}

// The id isn't checked here. TakeRequests ignores one that it doesn't know.
bool XRTextureManager::RequestDestroyTexture(uint32_t id)
{
    PrintfConsole("%s\n", "RequestDestroyTexture");
    return Send(m_DestroyRequests, id);
}

void XRTextureManager::SetMSAALevel(int32_t samples)
{
    samples = std::max(samples, 1);
    // The flag is only ever raised here, so going from 4 to 2 and back to 4 before the next frame
    // still recreates the textures. As m_Samples begins with 0 and samples is at least 1, the
    // first call raises it too.
    m_HasNewSamples |= samples != m_Samples;
    m_Samples = samples;
}

bool XRTextureManager::HasRequests() const
{
    return m_HasNewSamples || m_CreateRequests.PeekLength() > 0 || m_DestroyRequests.PeekLength() > 0;
}

void XRTextureManager::ProcessTextureRequests()
{
    if (!HasRequests())
        return;
    // The callbacks have to be in place before the requests are taken, because textures are
    // already destroyed there, and destruction has a callback of its own.
    SetServesDevice(true);
    dynamic_array<Request> requests(kMemTempAlloc);
    TakeRequests(requests);
    // Comes after TakeRequests, so that textures destroyed in this round have no record any more
    // and aren't made again.
    AddForNewSamples(requests);
    for (const Request& request : requests)
        Create(request);
    for (const Request& request : requests)
        StoreNativePointers(m_Records[request.id]);
    SetServesDevice(false);
}

/// Takes the requests of other threads. A texture that is destroyed before it was made is never made.
void XRTextureManager::TakeRequests(dynamic_array<Request>& requests)
{
    // Creations are read before destructions. If both wait for id 7, the map has no 7 yet, but its
    // request is already in the list and can be removed from it.
    Request request;
    while (m_CreateRequests.Read(&request))
        requests.push_back(request);
    uint32_t id;
    while (m_DestroyRequests.Read(&id))
    {
        const auto record = m_Records.find(id);
        if (record == m_Records.end())
        {
            erase_if(requests, [id](const Request& each) { return each.id == id; });
            continue;
        }
        DestroyTexture(record->second.texture);
        m_Records.erase(record);
    }
}

/// Recreates textures whose number of samples has changed, and those that are drawn into them.
void XRTextureManager::AddForNewSamples(dynamic_array<Request>& requests)
{
    // Reads and clears the flag in one step, so one change leads to one round of recreation.
    if (!std::exchange(m_HasNewSamples, false))
        return;
    dynamic_array<Request> again(kMemTempAlloc);
    const auto isAmong = [&](uint32_t id) { return std::ranges::find(again, id, &Request::id) != again.end(); };
    // One pass is enough because the map runs from old ids to new ones, and a texture refers to
    // older ones. If 1 uses MSAA, 2 shares the depth of 1 and 3 shares the color of 2, then 2
    // finds 1 in the list, and 3 finds 2.
    for (auto& [id, record] : m_Records)
    {
        QuarnXRRenderTextureDesc& desc = record.desc;
        const bool sharesColor = desc.colorFormat == kXRFormatShareReference && isAmong(desc.referenceColorTextureId);
        const bool sharesDepth = desc.depthFormat == kXRDepthReference && isAmong(desc.referenceDepthTextureId);
        if (!(desc.flags & kXRTextureUsesMSAA) && !sharesColor && !sharesDepth)
            continue;
        // Surfaces that the engine has created are destroyed with the old texture.
        if (!record.isColorNative)
            desc.nativeColorTexPtr = nullptr;
        // The null matters later as well: StoreNativePointers fills in only pointers that are
        // null, and would otherwise keep one to a destroyed surface.
        if (!record.isDepthNative)
            desc.nativeDepthTexPtr = nullptr;
        again.push_back({id, desc});
    }
    // The records stay in the map and Create fills them again, so the plug-in's ids remain valid.
    // A RenderTexture pointer fetched earlier does not.
    for (const Request& request : again)
        DestroyTexture(m_Records[request.id].texture);
    // They go in front because new requests may share their surfaces. If new texture 9 draws into
    // the depth of recreated texture 4, then 4 must be made first, as its record holds no texture
    // at this moment.
    requests.insert(requests.begin(), again.begin(), again.end());
}

void XRTextureManager::DestroyAllTextures()
{
    // Work queued earlier may still use the textures, so it has to end first.
    WaitForRenderThread();
    Request request;
    // Requests still waiting are dropped, and the ids already handed out for them never get a
    // texture. m_Samples is kept for textures requested later.
    while (m_CreateRequests.Read(&request))
        ;
    uint32_t id;
    while (m_DestroyRequests.Read(&id))
        ;
    m_HasNewSamples = false;
    SetServesDevice(true);
    for (auto& [each, record] : m_Records)
    {
        PrintfConsole("%s\n", "RequestDestroyTexture");
        DestroyTexture(record.texture);
    }
    m_Records.clear();
    SetServesDevice(false);
}

// The reference is cleared before the object is destroyed. If scripts have destroyed it already,
// the reference yields null and nothing is left to do.
void XRTextureManager::DestroyTexture(PPtr<RenderTexture>& texture)
{
    if (RenderTexture* const living = std::exchange(texture, nullptr))
        DestroyObjectHighLevel(living);
}

// --- Making a texture ---

void XRTextureManager::Create(const Request& request)
{
    // Adds a record for a new id, or finds the old one of a recreated texture. It is reset because
    // SetUp sets the borrowed surfaces only in some cases, and old ones would point into destroyed
    // textures.
    Record& record = m_Records[request.id];
    record = {};
    record.desc = request.desc;
    record.texture = CreateEngineObject<RenderTexture>(kHiddenAndNeverSaved);
    SetUp(record);
    const QuarnXRRenderTextureDesc& desc = record.desc;
    PrintfConsole("%s (id: %d col: %p d: %p sr: %p)\n", "SetupRenderTextureFromXRRequest", request.id,
                  desc.nativeColorTexPtr, desc.nativeDepthTexPtr, desc.nativeShadingRateTexPtr);
    record.texture->SetName(core::Format("XR Texture [%d]", request.id).c_str());
    PrintfConsole("RenderTexture::Create (id: %d)\n", request.id);
    record.texture->CreateSurfaces(record.color, record.depth, true);
    WaitForRenderThread(); // then it has taken this texture's native surfaces
    // Drops surfaces that the device didn't ask for, or the next texture would get them. This
    // can't move before the wait, since TakeNativeSurface changes the same list without a lock.
    m_NativeSurfaces.clear();
}

// The order counts. Sharing a surface replaces the whole descriptor, including the size and
// samples set at the top, and depth comes after color, so the descriptor of a shared depth wins.
// The native surfaces are listed last.
void XRTextureManager::SetUp(Record& record)
{
    const QuarnXRRenderTextureDesc& desc = record.desc;
    RenderTexture& texture = *record.texture;
    texture.SetWidth(int32_t(desc.width));
    texture.SetHeight(int32_t(desc.height));
    if (desc.flags & kXRTextureUsesMSAA)
        SetUpSamples(desc, texture);
    texture.SetUseMipMap(false);
    texture.SetEyeTexture(true);
    texture.SetVRUsage(kVRUsageDeviceSpecific);
    // Lengths 0 and 1 both give a plain 2D texture.
    if (desc.textureArrayLength > 1)
    {
        texture.SetDimension(kTexDim2DArray);
        texture.SetVolumeDepth(int32_t(desc.textureArrayLength));
        texture.SetVRUsage(kVRUsageTwoEyes);
    }
    RenderTextureDesc plain = texture.GetDescriptor();
    plain.flags &= ~kRTFlagAllowVerticalFlip;
    texture.SetRenderTextureDesc(plain);

    const uint32_t format = GetPlainFormat(desc);
    SetUpColor(record, format);
    SetUpDepth(record, format);

    XRRenderInterface* const xr = GetXRRenderInterface();
    if (xr && desc.flags & kXRTextureFoveated)
        xr->SetHasFoveatedTextures(true);
    const GfxDeviceType type = GetGfxDeviceRendererType();
    const bool isOpenGL = type == kGfxDeviceOpenGLCore || type == kGfxDeviceOpenGLES2 || type == kGfxDeviceOpenGLES3;
    // A texture that borrows a surface ignores a native pointer in its description: with
    // kXRFormatShareReference this is false even if nativeColorTexPtr is set. For depth, OpenGL is
    // excluded as well.
    record.isColorNative =
        desc.nativeColorTexPtr && desc.colorFormat != kXRFormatShareReference && desc.colorFormat != kXRFormatNone;
    record.isDepthNative = desc.nativeDepthTexPtr && desc.depthFormat != kXRDepthReference &&
                           desc.depthFormat != kXRDepthNone && !isOpenGL;
    // Color goes in before depth, since neither is marked and the device gets the first that fits.
    // With both, its first call gets the color and its second the depth; with depth alone, the
    // first call gets the depth. The shading rate image has its own mark, so its place doesn't
    // matter.
    if (record.isColorNative)
        m_NativeSurfaces.push_back({desc.nativeColorTexPtr, false});
    if (record.isDepthNative)
        m_NativeSurfaces.push_back({desc.nativeDepthTexPtr, false});
    if (desc.nativeShadingRateTexPtr)
        m_NativeSurfaces.push_back({desc.nativeShadingRateTexPtr, true});
    texture.SetAllocateWithVRDevice(record.isColorNative, record.isDepthNative);
}

// Leaves the samples as they are unless m_Samples is above 1, the hardware supports it and the
// rendering path isn't deferred. An m_Samples of 0, before SetMSAALevel was called, counts like 1.
void XRTextureManager::SetUpSamples(const QuarnXRRenderTextureDesc& desc, RenderTexture& texture) const
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool canHaveSamples =
        desc.textureArrayLength != 0 ? caps.m_HasMultiSampled2DArrayTextures : caps.m_HasMultiSampledRenderTextures;
    constexpr int32_t kDeferred = 3;
    if (m_Samples > 1 && canHaveSamples && GetGraphicsSettings().GetCurrentTierSettings().renderingPath != kDeferred)
        texture.SetAntiAliasing(m_Samples);
}

/// Returns the format of the texture's pixels, which may be that of a texture it refers to, or kXRFormatNone.
uint32_t XRTextureManager::GetPlainFormat(const QuarnXRRenderTextureDesc& desc) const
{
    if (desc.colorFormat != kXRFormatShareReference && desc.colorFormat != kXRFormatMatchReference)
        return desc.colorFormat;
    // Follows a reference one step only. If it is missing, or its own format lies beyond
    // kXRFormatRgbaHalf, the result is kXRFormatNone.
    const Record* const reference = Find(desc.referenceColorTextureId);
    return reference && reference->desc.colorFormat <= kXRFormatRgbaHalf ? reference->desc.colorFormat : kXRFormatNone;
}

static void SetColorFormat(RenderTexture& texture, uint32_t format, uint32_t flags)
{
    // The format is the index, so the order must match the values of the XR formats: 1 gives
    // BGRA8, and 4 or more gives kFormatNone.
    static constexpr GraphicsFormat kFormats[] = {kFormatRGBA8_UNorm, kFormatBGRA8_UNorm, kFormatR5G6B5_UNorm,
                                                  kFormatRGBA16_SFloat};
    texture.SetColorFormat(format < std::size(kFormats) ? kFormats[format] : kFormatNone);
    texture.SetSRGBReadWrite(flags & kXRTextureSRGB);
}

void XRTextureManager::SetUpColor(Record& record, uint32_t format) const
{
    const QuarnXRRenderTextureDesc& desc = record.desc;
    if (desc.colorFormat != kXRFormatShareReference)
    {
        SetColorFormat(*record.texture, format, desc.flags);
        return;
    }
    const Record* const reference = Find(desc.referenceColorTextureId);
    // Without a living reference record.color stays null.
    if (!reference || !reference->texture)
        return;
    record.texture->SetRenderTextureDesc(reference->texture->GetDescriptor());
    record.color = reference->texture->GetColorSurface();
}

void XRTextureManager::SetUpDepth(Record& record, uint32_t format) const
{
    const QuarnXRRenderTextureDesc& desc = record.desc;
    if (desc.depthFormat == kXRDepthReference)
    {
        const Record* const reference = Find(desc.referenceDepthTextureId);
        if (!reference || !reference->texture)
            return;
        record.texture->SetRenderTextureDesc(reference->texture->GetDescriptor());
        // The copied descriptor brought the other texture's color format along. Only the depth is
        // shared, so this texture's own format is set again.
        SetColorFormat(*record.texture, format, desc.flags);
        record.depth = reference->texture->GetDepthSurface();
        record.hasDepth = true;
        return;
    }
    const GraphicsFormat depthFormat = desc.depthFormat == kXRDepth16
                                           ? kFormatD16_UNorm
                                           : GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
    record.texture->SetDepthStencilFormat(depthFormat);
    // Tells what the plug-in asked for: with kXRDepthNone this is false, though a depth format was
    // set above.
    record.hasDepth = desc.depthFormat != kXRDepthNone && depthFormat != kFormatNone;
}

/// Plug-ins learn which textures the engine has made for them.
void XRTextureManager::StoreNativePointers(Record& record)
{
    GfxDevice& device = *GetGfxDevice();
    const auto getPointer = [&](const RenderSurfaceBase* surface)
    { return surface ? device.GetNativeTexturePointer(surface->textureID) : nullptr; };
    QuarnXRRenderTextureDesc& desc = record.desc;
    const RenderTexture& texture = *record.texture;
    // Prefers the resolved surface, which holds the finished pixels of a multisampled texture.
    // Pointers that the plug-in brought are left alone.
    if (desc.colorFormat != kXRFormatNone && !desc.nativeColorTexPtr)
        desc.nativeColorTexPtr = getPointer(texture.GetResolvedColorSurface() ? texture.GetResolvedColorSurface()
                                                                              : texture.GetColorSurface());
    if (desc.depthFormat == kXRDepthNone || desc.nativeDepthTexPtr)
        return;
    desc.nativeDepthTexPtr = getPointer(texture.GetDepthSurface());
    // If the device has no pointer for the depth surface, that of the color surface stands in.
    if (!desc.nativeDepthTexPtr)
        desc.nativeDepthTexPtr = getPointer(texture.GetColorSurface());
}

// --- For the graphics device, which takes the plug-in's textures while it makes its own ---

void XRTextureManager::SetServesDevice(bool isServing)
{
    using namespace VRDeviceOperation;
    // The callbacks hold a bare pointer to this manager, so every call with true needs a later one
    // with false.
    VRDeviceCallbacks& callbacks = VRDeviceCallbacks::Get();
    if (!isServing)
    {
        callbacks.ResetCallback<DestroyEyeTextureResources>();
        callbacks.ResetCallback<CreateEyeTextureResources>();
        callbacks.ResetCallback<GetFoveationImage>();
        return;
    }
    callbacks.SetCallback<CreateEyeTextureResources>(
        [](void* manager, uint64_t, const RenderSurfaceBase*, bool*, void** nativeTexture, uint32_t*, uint32_t*)
        {
            *nativeTexture = static_cast<XRTextureManager*>(manager)->TakeNativeSurface(false);
            PrintfConsole("%s %p\n", "IVRDeviceCallback_CreateEyeTextureResources", *nativeTexture);
            return *nativeTexture != nullptr;
        },
        this);
    callbacks.SetCallback<GetFoveationImage>(
        [](void* manager, uint64_t, uint32_t, uint32_t, void** nativeImage)
        {
            *nativeImage = static_cast<XRTextureManager*>(manager)->TakeNativeSurface(true);
            PrintfConsole("%s %p\n", "IVRDeviceCallback_GetFoveationImage", *nativeImage);
            return *nativeImage != nullptr;
        },
        this);
    callbacks.SetCallback<DestroyEyeTextureResources>([](void*, void*, const RenderSurfaceBase*) { return true; },
                                                      this); // the surfaces belong to the plug-in
}

/// Returns null when there is none left.
void* XRTextureManager::TakeNativeSurface(bool isShadingRateImage)
{
    const auto found = std::ranges::find(m_NativeSurfaces, isShadingRateImage, &NativeSurface::isShadingRateImage);
    if (found == m_NativeSurfaces.end())
        return nullptr;
    // Each surface is handed out once; the next call gets the one behind it.
    void* const texture = found->texture;
    m_NativeSurfaces.erase(found);
    return texture;
}

// --- Questions ---

const XRTextureManager::Record* XRTextureManager::Find(uint32_t id) const
{
    // The pointer stays valid while other records are added, as a std::map doesn't move its
    // elements, but not once this record is erased.
    const auto found = m_Records.find(id);
    return found != m_Records.end() ? &found->second : nullptr;
}

// An id whose request still waits has no record, and leaves desc unchanged.
bool XRTextureManager::QueryTextureDesc(uint32_t id, QuarnXRRenderTextureDesc& desc) const
{
    const Record* const record = Find(id);
    if (record)
        desc = record->desc;
    return record != nullptr;
}

RenderTexture* XRTextureManager::GetRenderTexture(uint32_t id) const
{
    const Record* const record = Find(id);
    // Can be null even for a known id, if scripts have destroyed the texture.
    return record ? record->texture : nullptr;
}

RenderTexture* XRTextureManager::GetSharedDepthTexture(uint32_t id) const
{
    const Record* const record = Find(id);
    return record && record->desc.depthFormat == kXRDepthReference
               ? GetRenderTexture(record->desc.referenceDepthTextureId)
               : nullptr;
}

// For a shared depth the other texture's record decides. If 5 draws into the depth of 4 and 4 has
// been destroyed, 5 has no depth either.
bool XRTextureManager::HasDepth(uint32_t id) const
{
    const Record* record = Find(id);
    if (record && record->desc.depthFormat == kXRDepthReference)
        record = Find(record->desc.referenceDepthTextureId);
    return record && record->hasDepth;
}
