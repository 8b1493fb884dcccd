/*
 * Answers cameras and renderers on behalf of the XR display, whether or not one is attached. The
 * only instance is made by the first call of Get and announces itself through
 * SetXRRenderInterface; Attach and Detach then change the display behind it. Without a display,
 * queries return false, 0 or kNoSlot, and the other calls do nothing. Whether late latching is
 * enabled doesn't depend on the display: that comes from the boot settings and the pre-init
 * interface.
 */
#include "Modules/XR/Display/XRDisplayRenderInterface.h"

#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Modules/XRPreInitInterface.h"

#include <cstring>

// Only the exact text "1" counts: a missing key, "true" or "01" all give false.
static bool IsSetToOne(const char* key)
{
    const BootConfigData* const settings = BootConfig::GetGlobalData();
    const char* const value = settings->HasKey(key) ? settings->GetValue(key) : nullptr;
    return value && strcmp(value, "1") == 0;
}

XRDisplayRenderInterface::XRDisplayRenderInterface() : m_LatchesLateAnyway(IsSetToOne("xr-latelatching-enabled"))
{
    SetXRRenderInterface(this);
}

XRDisplayRenderInterface& XRDisplayRenderInterface::Get()
{
    static XRDisplayRenderInterface s_Interface;
    return s_Interface;
}

void XRDisplayRenderInterface::Attach(XRDisplaySubsystem* display)
{
    m_Display = display;
    IsLateLatchingEnabled(); // stores the answer before jobs ask for it
}

void XRDisplayRenderInterface::Detach(const XRDisplaySubsystem* display)
{
    if (m_Display == display)
        m_Display = nullptr;
}

// --- Late latching ---

bool XRDisplayRenderInterface::IsLateLatchingEnabled() const
{
    if (m_LatchesLateAnyway)
        return true;
    // The flags are asked for once and then kept. Without a pre-init interface nothing is stored,
    // so the next call looks for one again.
    if (!m_PreInitFlags)
    {
        XRPreInitInterface* const runtime = GetXRPreInitInterface();
        if (!runtime)
            return false;
        uint64_t flags = 0;
        runtime->GetPreInitFlags(&flags);
        m_PreInitFlags = flags;
    }
    return *m_PreInitFlags & XRPreInitInterface::kAllowsLateLatching;
}

bool XRDisplayRenderInterface::IsLateLatchingDebugEnabled() const
{
    if (IsSetToOne("xr-latelatchingdebug-enabled"))
        return true;
    constexpr uint64_t kBoth = XRPreInitInterface::kAllowsLateLatching | XRPreInitInterface::kDebugsLateLatching;
    XRPreInitInterface* const runtime = GetXRPreInitInterface();
    uint64_t flags = 0;
    // Debugging needs both flags, hence the comparison with kBoth: a test for non-zero would
    // accept either one alone. The boot setting above is enough by itself.
    return runtime && runtime->GetPreInitFlags(&flags) && (flags & kBoth) == kBoth;
}

void XRDisplayRenderInterface::BeginLateLatchedCamera(Camera& camera)
{
    if (m_Display)
        m_Display->lateLatching.TryBeginRecording(&camera);
}

void XRDisplayRenderInterface::EndLateLatchedCamera(Camera& camera)
{
    if (m_Display)
        m_Display->lateLatching.TryEndRecording(&camera);
}

uint32_t XRDisplayRenderInterface::GetLateLatchKind(uint32_t index) const
{
    return m_Display ? m_Display->lateLatching.GetKind(index) : 0;
}

uint32_t XRDisplayRenderInterface::GetLateLatchSlot(uint32_t index) const
{
    return m_Display ? m_Display->lateLatching.GetSlot(index) : XRLateLatching::kNoSlot;
}

bool XRDisplayRenderInterface::AssignLateLatchIndex(const TransformHierarchy& hierarchy, uint32_t node, uint16_t& index,
                                                    uint32_t kind)
{
    // Without a display, index keeps the value that the caller gave it.
    return m_Display && m_Display->lateLatching.AssignIndex(hierarchy, node, index, kind);
}

// --- Foveated rendering ---

bool XRDisplayRenderInterface::TryGetRenderPassParameters(int32_t (&points)[4], int32_t width, int32_t height)
{
    return m_Display && m_Display->frameLoop.TryGetEyePoints(points, width, height);
}

bool XRDisplayRenderInterface::HasFoveatedTextures() const
{
    return m_Display && m_Display->hasFoveatedTextures;
}

void XRDisplayRenderInterface::SetHasFoveatedTextures(bool hasFoveated)
{
    if (m_Display)
        m_Display->hasFoveatedTextures = hasFoveated;
}
