#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/CubeFaces.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <utility>

REGISTER_NATIVE_CLASS(ReflectionProbe, "Core")

template <class TransferFunction>
void ReflectionProbe::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_Type, "m_Type", kMetaNotAnimatable);
    transfer.Transfer(m_Mode, "m_Mode", kMetaNotAnimatable);
    transfer.Transfer(m_RefreshMode, "m_RefreshMode", kMetaNotAnimatable);
    transfer.Transfer(m_TimeSlicingMode, "m_TimeSlicingMode", kMetaNotAnimatable);
    transfer.Transfer(m_Resolution, "m_Resolution");
    transfer.Transfer(m_UpdateFrequency, "m_UpdateFrequency", kMetaNotAnimatable);
    transfer.Transfer(m_BoxSize, "m_BoxSize");
    transfer.Transfer(m_BoxOffset, "m_BoxOffset");
    transfer.Transfer(m_NearClip, "m_NearClip");
    transfer.Transfer(m_FarClip, "m_FarClip");
    transfer.Transfer(m_ShadowDistance, "m_ShadowDistance");
    transfer.Transfer(m_ClearFlags, "m_ClearFlags");
    transfer.Transfer(m_BackGroundColor, "m_BackGroundColor");
    transfer.Transfer(m_CullingMask, "m_CullingMask");
    transfer.Transfer(m_IntensityMultiplier, "m_IntensityMultiplier");
    transfer.Transfer(m_BlendDistance, "m_BlendDistance");
    transfer.Transfer(m_HDR, "m_HDR");
    transfer.Transfer(m_BoxProjection, "m_BoxProjection");
    transfer.Transfer(m_RenderDynamicObjects, "m_RenderDynamicObjects");
    transfer.Transfer(m_UseOcclusionCulling, "m_UseOcclusionCulling");
    transfer.Transfer(m_Importance, "m_Importance");
    transfer.Align();
    transfer.Transfer(m_CustomBakedTexture, "m_CustomBakedTexture");
    transfer.Transfer(m_BakedTexture, "m_BakedTexture");
    if (transfer.HasFlag(kTransferForUnusedAssets)) // the probe may be the only one that still uses it
        transfer.Transfer(m_RealtimeTexture, "m_RealtimeTexture");
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
        m_IntensityMultiplier = LinearToGammaSpace(m_IntensityMultiplier);
}
IMPLEMENT_OBJECT_TRANSFER(ReflectionProbe)

// --- Life ---

void ReflectionProbe::Reset()
{
    Behaviour::Reset();
    static_cast<ReflectionProbeSettings&>(*this) = ReflectionProbeSettings();
    m_RequestedRender = -1;
}

void ReflectionProbe::CheckConsistency()
{
    Behaviour::CheckConsistency();
    constexpr float kNearest = 0.01F, kShortestReach = 0.00001F;
    m_Resolution = std::max(m_Resolution, 2);
    m_UpdateFrequency = std::max(m_UpdateFrequency, 0);
    m_NearClip = m_NearClip > kNearest ? m_NearClip : kNearest;
    m_ShadowDistance = m_ShadowDistance > 0 ? m_ShadowDistance : 0;
    m_FarClip = m_FarClip > m_NearClip + kShortestReach ? m_FarClip : m_NearClip + kShortestReach;
    m_IntensityMultiplier = std::max(m_IntensityMultiplier, 0.0F);
    m_BlendDistance = std::max(m_BlendDistance, 0.0F);
    m_Importance = std::max<int16_t>(m_Importance, 0);
    const Texture* const custom = m_Mode == kReflectionProbeCustom ? m_CustomBakedTexture : nullptr;
    if (custom && custom->GetDimension() != kTexDimCube)
    {
        LogStringOnce(core::Format("Cannot assign a custom reflection texture to Reflection Probe \"%s\". The Texture "
                                   "Shape of the source texture must be \"Cube\".",
                                   GetName()),
                      kError, GetInstanceID());
        m_CustomBakedTexture = {};
    }
}

void ReflectionProbe::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Behaviour::AwakeFromLoad(mode);
    if (m_Mode != kReflectionProbeRealtime)
        return;
    if (m_RefreshMode == kRefreshOnAwake)
        GetReflectionProbes().Schedule(ReflectionProbes::kRenderWhole, *this);
    if (m_HDR && !IsIEEE754Format(GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatHDR)))
    {
        LogWarning("HDR Render Texture not supported, disabling HDR on reflection probe.");
        m_HDR = false;
    }
}

void ReflectionProbe::AddToManager()
{
    MarkTexturesInUse(true);
    GetReflectionProbes().AddProbe(*this);
    if (m_Mode == kReflectionProbeRealtime && m_RefreshMode != kRefreshViaScripting)
        GetReflectionProbes().Schedule(ReflectionProbes::kRenderWhole, *this);
}

void ReflectionProbe::RemoveFromManager()
{
    MarkTexturesInUse(false);
    GetReflectionProbes().RemoveProbe(*this);
    DestroyObjectHighLevel(GetRealtimeTexture());
    m_RealtimeTexture = {};
    m_HasRendered = false;
}

void ReflectionProbe::MarkTexturesInUse(bool areInUse) const
{
    for (const PPtr<Texture>& each : {m_CustomBakedTexture, m_BakedTexture})
        if (auto* const texture = dynamic_object_cast<Texture2D>(static_cast<Texture*>(each))) // or a Cubemap
            GetTextureStreamingManager().SetLoadAllMips(*texture, areInUse);
}

// --- Settings ---

template <class T>
void ReflectionProbe::Set(T& setting, T value)
{
    if (setting == value)
        return;
    setting = value;
    ReportObjectChanged(this);
}

void ReflectionProbe::SetTimeSlicingMode(int32_t mode)
{
    Set(m_TimeSlicingMode, mode);
}

void ReflectionProbe::SetResolution(int32_t resolution)
{
    Set(m_Resolution, resolution);
}

void ReflectionProbe::SetBlendDistance(float distance)
{
    Set(m_BlendDistance, distance);
}

void ReflectionProbe::SetImportance(int32_t importance)
{
    m_Importance = int16_t(importance);
    if (m_Importance >= 0)
        return;
    SubmitLogFormat(kLog, GetInstanceID(), __FILE__, __LINE__,
                    "Reflection Probe importance should be positive. The new value will be 0.");
    m_Importance = 0;
}

void ReflectionProbe::SetMode(int32_t mode)
{
    if (std::exchange(m_Mode, mode) != mode)
        RenderIfEveryFrame();
}

void ReflectionProbe::SetRefreshMode(int32_t mode)
{
    if (std::exchange(m_RefreshMode, mode) != mode)
        RenderIfEveryFrame();
}

/// Renders at once, so that nobody sees what the probe showed before.
void ReflectionProbe::RenderIfEveryFrame()
{
    if (m_Mode == kReflectionProbeRealtime && m_RefreshMode == kRefreshEveryFrame)
        GetReflectionProbes().Schedule(ReflectionProbes::kRenderWhole, *this);
}

Vector3f ReflectionProbe::GetWorldCenter() const
{
    return GetTransform().GetPosition() + m_BoxOffset;
}

// --- Textures ---

Texture* ReflectionProbe::GetTexture() const
{
    switch (m_Mode)
    {
    case kReflectionProbeBaked:
        return m_BakedTexture;
    case kReflectionProbeCustom:
        return m_CustomBakedTexture;
    case kReflectionProbeRealtime:
        if (RenderTexture* const target = m_TargetTexture)
            return target;
        if (RenderTexture* const own = m_HasRendered ? GetRealtimeTexture() : nullptr)
            return own;
        return m_BakedTexture;
    default:
        LogError("Unknown probe mode: %d", m_Mode);
        return nullptr;
    }
}

Vector4f ReflectionProbe::GetTextureHDRDecodeValues() const
{
    return GetReflectionDecodeValues(GetTexture(), m_IntensityMultiplier);
}

void ReflectionProbe::SetTexture(PPtr<Texture>& setting, const PPtr<Texture>& texture)
{
    if (setting == texture)
        return;
    setting = texture;
    RenderIfEveryFrame();
    GetReflectionProbes().UpdateProbeData(*this);
}

RenderTexture* ReflectionProbe::GetTargetTexture() const
{
    return m_TargetTexture;
}

RenderTexture* ReflectionProbe::GetRealtimeTexture() const
{
    return m_RealtimeTexture;
}

void ReflectionProbe::SetRealtimeTexture(RenderTexture* texture)
{
    if (m_Mode == kReflectionProbeCustom)
        LogWarningObject(GetInstanceID(),
                         "Attempting to set realtimeTexture on a Custom Reflection Probe. Action will be ignored.");
    else
        m_RealtimeTexture = texture;
}

// --- Rendering ---

int32_t ReflectionProbe::ScheduleRender(int32_t timeSlicingMode, RenderTexture* target, bool force)
{
    ReflectionProbes& probes = GetReflectionProbes();
    if (!probes.Contains(*this))
    {
        LogWarningObject(GetInstanceID(), "Attempting to update a disabled Reflection Probe. Action will be ignored.");
        return m_RequestedRender;
    }
    if (m_IsBusy && !force)
        return m_RequestedRender;
    m_IsBusy = false;
    probes.ReleaseRenderContext(*this);
    m_TargetTexture = target;
    if (timeSlicingMode == kNoTimeSlicing)
        probes.Schedule(ReflectionProbes::kRenderWhole, *this);
    else
    {
        if (timeSlicingMode == kIndividualFaces)
            for (uint32_t face = 0; face < kCubeFaceCount; ++face)
                probes.Schedule(ReflectionProbes::kRenderFaces, *this, 1 << face);
        else
            probes.Schedule(ReflectionProbes::kRenderFaces, *this);
        probes.Schedule(ReflectionProbes::kBlur, *this);
        probes.Schedule(ReflectionProbes::kBlurAndFinish, *this);
    }
    return m_RequestedRender = int32_t(GetTimeManager().GetFrameCount());
}
