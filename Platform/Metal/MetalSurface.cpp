/*
 * Ties each view's layer to the surface that Metal draws into, and keeps the views' helpers in one
 * list for other threads to walk. A helper enters the list without a surface; UpdateMetalSurface
 * makes one once there is a main device, gathers the wanted settings and has the surface rebuilt
 * to fit them. The helper marked as active supplies the device's back buffer. Resizing and
 * rebuilding take ownership of the device, while a read-write lock guards the list.
 */
#include "Platform/Metal/MetalSurface.h"

#include "Platform/Metal/DisplayLinkPacing.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/QuarnDisplaySurfaceMTL.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MemorylessDepth.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"
#include "Runtime/Graphics/ColorGamut.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Threads/ReadWriteLock.h"

#include <algorithm>
#include <utility>
#include <vector>

// Guards the list and also the surface pointers of the helpers in it, since visitors follow both.
static ReadWriteLock s_RegistryLock;
static std::vector<MetalSurfaceHelper*> s_Registry; // in the order in which they came
// Atomic, because the active helper is read without the registry lock.
static std::atomic<MetalSurfaceHelper*> s_Active{nullptr};

// Defined here because the unique_ptr needs the complete surface type to destroy it, and the
// header only declares that type.
MetalSurfaceHelper::MetalSurfaceHelper() = default;
MetalSurfaceHelper::~MetalSurfaceHelper() = default;

// --- The list of surfaces ---

void InitMetalSurface(MetalSurfaceHelper& helper, Host::Gpu::Layer& layer)
{
    helper.layer = &layer;
    helper.size = {};
    bool isFirst;
    {
        const ReadWriteLock::AutoWriteLock lock(s_RegistryLock);
        // Checked under the same lock as the insertion, so that of two views arriving at once just
        // one sees an empty list and creates the display link.
        isFirst = s_Registry.empty();
        s_Registry.push_back(&helper);
    }
    if (isFirst)
        CreateDisplayLink();
}

void ReleaseMetalSurface(MetalSurfaceHelper& helper)
{
    MetalSurfaceHelper* active = &helper;
    // Clears the active helper only if it is this one. When another view has become active
    // meanwhile, the exchange fails and that view stays.
    s_Active.compare_exchange_strong(active, nullptr);
    bool wasLast;
    {
        const ReadWriteLock::AutoWriteLock lock(s_RegistryLock);
        // Leaving the list comes before destroying the surface: the write lock waits for running
        // visits, and later ones no longer find the helper.
        std::erase(s_Registry, &helper);
        wasLast = s_Registry.empty();
    }
    if (wasLast)
        DestroyDisplayLink();
    // The registry lock has been released by now. UpdateMetalSurface takes that lock while it owns
    // the device, so nesting the two the other way round could deadlock.
    const ScopedDeviceOwnership ownership;
    helper.surface = nullptr;
    helper.size = {};
    helper.layer = nullptr;
}

void SetActiveMetalSurface(MetalSurfaceHelper& helper)
{
    s_Active = &helper;
}

QuarnDisplaySurfaceMTL* GetActiveMetalSurface()
{
    // Read once into a local, so that the pointer tested is also the one used, even if another
    // thread changes the active helper in between.
    const MetalSurfaceHelper* const active = s_Active;
    return active ? active->surface.get() : nullptr;
}

void VisitMetalSurfaces(const std::function<void(QuarnDisplaySurfaceMTL&)>& visit)
{
    // The lock is held while `visit` runs, so `visit` must not call functions that take it for
    // writing, such as ReleaseMetalSurface.
    const ReadWriteLock::AutoReadLock lock(s_RegistryLock);
    for (const MetalSurfaceHelper* helper : s_Registry)
        if (helper->surface)
            visit(*helper->surface);
}

void DestroyMetalSurfaces()
{
    const ReadWriteLock::AutoWriteLock lock(s_RegistryLock);
    // The helpers stay in the list with an empty surface, so UpdateMetalSurface can make a new one
    // for a later device.
    for (MetalSurfaceHelper* helper : s_Registry)
        helper->surface = nullptr;
}

// --- Their settings ---

HDROutputSettings& GetSurfaceHDROutputSettings(const MetalSurfaceHelper& helper)
{
    return helper.hdrSettings ? *helper.hdrSettings : GetScreenManager().GetHDROutputSettings();
}

static MetalSurfaceParams GetWantedParams(const MetalSurfaceHelper& helper)
{
    const PlayerSettings* const player = GetPlayerSettingsPtr();
    const QualitySettings* const quality = GetQualitySettingsPtr();
    const HDROutputSettings& output = GetSurfaceHDROutputSettings(helper);
    // A pending change request means the opposite of the present state: with HDR active, it asks
    // for HDR to be off. Without a request the stored mode counts.
    const bool wantsHDR = output.m_HDRModeChangeRequested ? !output.m_Active : output.m_RequestedHDRMode;
    // Settings may be missing. Without quality settings there is one sample; without player
    // settings the surface is framebuffer-only and has neither ten bits nor depth.
    return {
        .sampleCount = ClampSampleCount(quality ? uint32_t(quality->GetCurrent().antiAliasing) : 1),
        .drawableSize = helper.layer->drawableSize,
        .size = helper.size,
        .isSRGB = GetActiveColorSpace() == kLinearColorSpace,
        .isWideColor = GetActiveColorGamut() == kColorGamutP3,
        .isHDR = output.IsAvailable() && wantsHDR,
        .hasTenBits = player && player->hdrBitDepth == 0,
        .isFramebufferOnly = !player || player->metalFramebufferOnly,
        .hasMemorylessDepth = IsMemorylessDepthInUse() && GetGraphicsCaps().m_HasMemorylessTargets,
        .hasDepth = player && !player->disableDepthAndStencilBuffers,
        .keepsAspect = GetScreenManagerPtr() && GetScreenManager().IsFullscreen(),
    };
}

void SetMetalDrawableSize(MetalSurfaceHelper& helper, Host::Size size)
{
    const ScopedDeviceOwnership ownership;
    // Before there is a surface the size goes straight to the layer, where GetWantedParams reads
    // it when the surface is made.
    if (helper.surface)
        helper.surface->SetDrawableSize(size);
    else
        helper.layer->drawableSize = size;
}

void UpdateMetalSurface(MetalSurfaceHelper& helper)
{
    GfxDeviceMetal* const device = GetMainMetalDevice();
    if (!device)
        return; // the screen manager comes again when there is one
    const ScopedDeviceOwnership ownership;
    device->WaitForRenderJobs(); // they may still draw into the surface
    if (!helper.surface)
    {
        // Built before the registry lock is taken, so that visitors wait for no more than the move
        // of a pointer.
        auto surface = std::make_unique<QuarnDisplaySurfaceMTL>(helper);
        const ReadWriteLock::AutoWriteLock lock(s_RegistryLock);
        helper.surface = std::move(surface);
    }
    QuarnDisplaySurfaceMTL& surface = *helper.surface;
    if (!surface.RecreateSurface(GetWantedParams(helper)))
        return;
    surface.PrepareBackbuffer();
    // The other views' surfaces are ready at this point. Only the active one is also the device's
    // back buffer, which must now refer to the rebuilt colour and depth surfaces.
    if (GetActiveMetalSurface() != &surface)
        return;
    GetUncheckedGfxDevice()->SetBackBufferColorDepthSurface(surface.GetColorSurface(), surface.GetDepthSurface());
    device->PrepareBackbufferTarget(surface.GetColorSurface(), surface.GetDepthSurface());
    device->Clear(kGfxClearColor, ColorRGBAf(0, 0, 0, 1), 0, 0);
}

void ApplyQualityVSyncCount()
{
    const QualitySettings* const quality = GetQualitySettingsPtr();
    GfxDevice* const device = GetUncheckedGfxDevice();
    // A negative count becomes 0 before the cast, as -1 would otherwise turn into 4294967295.
    if (quality && device)
        device->SetSwapInterval(uint32_t(std::max(quality->GetCurrent().vSyncCount, 0)));
}
