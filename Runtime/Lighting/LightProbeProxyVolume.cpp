/*
 * Lights renderers from a 3D grid of light probes, stored in textures around the volume's object.
 * UpdateBounds finds the box and, from it, the size of the grid; UpdateTextures then fills the
 * textures for that grid, and GetSample describes them to whoever draws with them. The steps
 * depend on each other in this order. Textures come in pairs, and m_Shown tells which of the two
 * is current, so one is filled while the other is left alone. A change of box, placement or grid
 * size calls OnChange, while m_IsDirty makes UpdateTextures choose the format again and refill.
 */
#include "Runtime/Lighting/LightProbeProxyVolume.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"
#include "Runtime/Lighting/LightProbes/ProbeGrid.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <utility>

REGISTER_NATIVE_CLASS(LightProbeProxyVolume, "Core")

template <class TransferFunction>
void LightProbeProxyVolume::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // The modes are marked as not animatable; the resolutions and the box are not.
    transfer.Transfer(m_BoundingBoxMode, "m_BoundingBoxMode", kMetaNotAnimatable);
    transfer.Transfer(m_ResolutionX, "m_ResolutionX");
    transfer.Transfer(m_ResolutionY, "m_ResolutionY");
    transfer.Transfer(m_ResolutionZ, "m_ResolutionZ");
    transfer.Transfer(m_ResolutionProbesPerUnit, "m_ResolutionProbesPerUnit");
    transfer.Transfer(m_BoundingBoxSize, "m_BoundingBoxSize");
    transfer.Transfer(m_BoundingBoxOrigin, "m_BoundingBoxOrigin");
    transfer.Transfer(m_ResolutionMode, "m_ResolutionMode", kMetaNotAnimatable);
    transfer.Transfer(m_ProbePositionMode, "m_ProbePositionMode", kMetaNotAnimatable);
    transfer.Transfer(m_RefreshMode, "m_RefreshMode", kMetaNotAnimatable);
    transfer.Transfer(m_QualityMode, "m_QualityMode", kMetaNotAnimatable);
    transfer.Transfer(m_DataFormat, "m_DataFormat", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(LightProbeProxyVolume)

bool LightProbeProxyVolume::IsFeatureSupported()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    return GetGfxDeviceRendererType() != kGfxDeviceNull && caps.m_Has3DTextures &&
           (caps.IsFormatSupported(kFormatRGBA32_SFloat, kUsageSample) ||
            caps.IsFormatSupported(kFormatRGBA16_SFloat, kUsageSample)) &&
           GetGraphicsSettings().GetCurrentTierSettings().enableLPPV;
}

// --- Life ---

void LightProbeProxyVolume::Reset()
{
    Behaviour::Reset();
    // Assigning a fresh settings base resets all the settings at once and leaves the rest of the
    // volume, such as its textures, in place.
    static_cast<LightProbeProxyVolumeSettings&>(*this) = {};
    m_IsDirty = true;
}

static float ClampDensity(float probesPerUnit)
{
    // The comparison is written so that NaN fails it and gives 0.01, which std::clamp wouldn't do.
    // The result lies between 0.01 and 1.
    return probesPerUnit > 0.01F ? std::min(probesPerUnit, 1.0F) : 0.01F;
}

void LightProbeProxyVolume::CheckConsistency()
{
    Behaviour::CheckConsistency();
    // A size of 0 would make an empty grid, so each axis has at least one probe.
    for (uint32_t* const size : {&m_ResolutionX, &m_ResolutionY, &m_ResolutionZ})
        *size = std::clamp(*size, 1U, kLargestGrid);
    m_ResolutionProbesPerUnit = ClampDensity(m_ResolutionProbesPerUnit);
    InitializeCustomBox();
}

void LightProbeProxyVolume::MainThreadCleanup()
{
    // The volume creates these textures itself and has to destroy them, before the base class
    // cleans up.
    DestroyTextures(m_Light);
    DestroyTextures(m_RealtimeLight);
    Behaviour::MainThreadCleanup();
}

void LightProbeProxyVolume::AddToManager()
{
    GetLightProbeProxyVolumeList().AddVolume(*this);
    OnChange(); // the light may be another one than when it was disabled
}

void LightProbeProxyVolume::RemoveFromManager()
{
    GetLightProbeProxyVolumeList().RemoveVolume(*this);
}

// --- The box ---

namespace
{
// Starts at the given component and leaves the index at the renderer it found. A caller that wants
// the next one must raise the index first, or it gets the same one again. At null the index equals
// the number of components.
Renderer* FindUser(const GameObject& object, size_t& component)
{
    for (; component < object.GetComponentCount(); ++component)
        if (auto* const renderer = dynamic_object_cast<Renderer>(&object.GetComponentPtrAtIndex(component)))
            if (renderer->GetRendererData().flags.lightProbeUsage == kLightProbesProxyVolume)
                return renderer;
    return nullptr;
}

/// Finds the box around all renderers below a transform that want to be lit by a volume.
class BoxAroundUsers
{
public:
    /// Along the axes of the volume; null: along the world's.
    explicit BoxAroundUsers(const Matrix4x4f* worldToVolume) : m_WorldToVolume(worldToVolume) {}

    void Add(const Transform& transform)
    {
        const GameObject& object = transform.GetGameObject();
        // An inactive object is passed over together with its children, which can't be active
        // either.
        if (object.IsActive())
        {
            for (size_t component = 0; Renderer* const user = FindUser(object, component); ++component)
                AddRenderer(*user);
            for (const Transform& child : transform.GetChildren())
                Add(child);
        }
        if (m_Box.IsEmpty())
            m_Box = MinMaxAABB(
                AABB(m_WorldToVolume ? Vector3f::kZero : transform.GetPosition(), Vector3f(0.5F, 0.5F, 0.5F)));
    }
    const MinMaxAABB& Get() const { return m_Box; }

private:
    void AddRenderer(Renderer& renderer)
    {
        constexpr float kNothing = std::numeric_limits<float>::epsilon();
        // In the volume's axes the corners of the local box are transformed directly, from
        // renderer to world to volume. Going through the world box instead would make the result
        // larger whenever something is rotated.
        if (m_WorldToVolume)
            m_Box.Encapsulate(TransformMinMaxAABBCorners(MinMaxAABB(renderer.GetLocalAABB()),
                                                         *m_WorldToVolume * renderer.GetWorldMatrix()));
        else if (SqrMagnitude(renderer.GetWorldAABB().m_Extent) > kNothing)
            m_Box.Encapsulate(MinMaxAABB(renderer.GetWorldAABB()));
    }

    const Matrix4x4f* const m_WorldToVolume;
    MinMaxAABB m_Box;
};

// Searches depth first and takes the hint of the first renderer lit by a volume; -1 means that
// there is none. A renderer whose own hint is -1 ends the search below its object, but the search
// goes on with the next sibling.
int32_t FindLightProbeHint(const Transform& transform)
{
    const GameObject& object = transform.GetGameObject();
    if (!object.IsActive())
        return -1;
    size_t component = 0;
    if (Renderer* const user = FindUser(object, component))
        return user->GetLightProbeHint();
    for (const Transform& child : transform.GetChildren())
        if (const int32_t hint = FindLightProbeHint(child); hint != -1)
            return hint;
    return -1;
}
} // namespace

void LightProbeProxyVolume::InitializeCustomBox()
{
    // An infinite size marks a custom box that nobody has set yet. It is replaced by a finite one
    // here, so later calls return at once and keep what the user has entered.
    if (m_BoundingBoxMode != kCustomBox || !(m_BoundingBoxSize == Vector3f::kInfinity))
        return;
    const Transform* const transform = GetGameObject().GetTransform();
    const Matrix4x4f worldToLocal = transform->GetWorldToLocalMatrix();
    // The box is measured in the object's local space, as the custom size and origin are local
    // too.
    BoxAroundUsers around(&worldToLocal);
    around.Add(*transform);
    m_BoundingBoxSize = around.Get().m_Max - around.Get().m_Min;
    m_BoundingBoxOrigin = around.Get().ToAABB().m_Center;
    // Size and origin are saved settings, so the change has to be reported.
    ReportObjectChanged(this);
}

Matrix4x4f LightProbeProxyVolume::GetVolumeToWorldMatrix() const
{
    // A box along the world's axes is already in world space and needs no matrix.
    if (m_BoundingBoxMode != kAutoLocalBox && m_BoundingBoxMode != kCustomBox)
        return Matrix4x4f::identity;
    Matrix4x4f matrix = GetTransform().GetLocalToWorldMatrix();
    // The origin goes into the matrix, which is why UpdateBounds can centre a custom box on zero.
    // Putting it in the bounds as well would move the box twice.
    if (m_BoundingBoxMode == kCustomBox)
        matrix.SetPosition(matrix.MultiplyPoint3(m_BoundingBoxOrigin));
    return matrix;
}

void LightProbeProxyVolume::UpdateBounds()
{
    // Has to come first, or an unset custom box would give infinite bounds.
    InitializeCustomBox();
    const AABB oldBounds = m_Bounds;
    if (m_BoundingBoxMode == kCustomBox)
        m_Bounds = {Vector3f::kZero, m_BoundingBoxSize * 0.5F};
    else if (m_BoundingBoxMode == kAutoLocalBox || m_BoundingBoxMode == kAutoWorldBox)
    {
        const Transform& transform = GetTransform();
        const Matrix4x4f worldToLocal = transform.GetWorldToLocalMatrix();
        BoxAroundUsers around(m_BoundingBoxMode == kAutoLocalBox ? &worldToLocal : nullptr);
        around.Add(transform);
        m_Bounds = around.Get().ToAABB();
    }
    // Not by the box in the world: that may be the same after half a turn.
    const Matrix4x4f toWorld = GetVolumeToWorldMatrix();
    // Both comparisons need the old values, so m_VolumeToWorld is stored only afterwards.
    if (!(m_Bounds == oldBounds) || !(m_VolumeToWorld == toWorld))
        OnChange();
    m_VolumeToWorld = toWorld;
    m_WorldBounds = TransformAABB(m_Bounds, toWorld);
    // Comes last because the automatic resolution is derived from m_Bounds.
    UpdateGridSize();
}

// --- The grid ---

/// The nearest power of two.
static uint32_t ChooseGridSize(float probes, uint32_t largest)
{
    // The minimum is taken before the conversion, since a float too large for uint32_t would be
    // undefined. NaN and anything up to 1 give a single probe.
    const auto count = probes > 1 ? uint32_t(std::min(probes + 0.5F, float(largest))) : 1;
    const uint32_t above = std::bit_ceil(count), below = above / 2;
    // 5 lies between 4 and 8 and becomes 4; 6 is as far from both and goes up to 8. For 1, below
    // is 0, which is ruled out, so the result is 1.
    return below > 0 && count - below < above - count ? below : above;
}

void LightProbeProxyVolume::UpdateGridSize()
{
    uint32_t size[3] = {m_ResolutionX, m_ResolutionY, m_ResolutionZ};
    if (m_ResolutionMode != kCustomResolution)
    {
        Vector3f length = m_Bounds.m_Extent * 2;
        // Bounds along the object's axes don't contain its scale, so it is applied here; those
        // along the world's axes already do.
        if (m_BoundingBoxMode != kAutoWorldBox)
            length = Scale(length, GetTransform().GetLocalScale());
        const float density = ClampDensity(m_ResolutionProbesPerUnit);
        for (int axis = 0; axis < 3; ++axis)
            size[axis] = ChooseGridSize(std::abs(length[axis]) * density, kLargestGrid);
    }
    // This also covers a custom resolution, which is otherwise taken as it is and needn't be a
    // power of two.
    for (uint32_t& each : size)
        each = std::clamp(each, 1U, kLargestGrid);
    // An unchanged grid doesn't call OnChange, so the textures aren't refilled for nothing.
    if (std::equal(std::begin(size), std::end(size), m_GridSize))
        return;
    std::copy(std::begin(size), std::end(size), m_GridSize);
    OnChange();
}

AABB LightProbeProxyVolume::GetGridBounds() const
{
    AABB bounds = m_Bounds;
    for (int axis = 0; axis < 3 && m_ProbePositionMode == kProbesAtCellCorners; ++axis)
        if (m_GridSize[axis] > 1)
            bounds.m_Extent[axis] *= float(m_GridSize[axis]) / float(m_GridSize[axis] - 1);
    return bounds;
}

// --- The textures ---

GraphicsFormat LightProbeProxyVolume::ChooseFormat() const
{
    const bool prefersFloats = m_DataFormat == kFloatData;
    const GraphicsFormat preferred = prefersFloats ? kFormatRGBA32_SFloat : kFormatRGBA16_SFloat;
    const GraphicsFormat other = prefersFloats ? kFormatRGBA16_SFloat : kFormatRGBA32_SFloat;
    // Usage is the outer loop, so linear filtering counts for more than precision: the other
    // format with filtering is chosen before the preferred one without it.
    for (const FormatUsage usage : {kUsageLinear, kUsageSample})
        for (const GraphicsFormat format : {preferred, other})
            if (GetGraphicsCaps().IsFormatSupported(format, usage))
                return format;
    return kFormatRGBA32_SFloat;
}

void LightProbeProxyVolume::DestroyTextures(TexturePair& textures)
{
    for (PPtr<Texture3D>& texture : textures)
        DestroyObjectHighLevel(std::exchange(texture, {}));
}

void LightProbeProxyVolume::PrepareTextures(TexturePair& textures, const char* name)
{
    const auto& [width, height, depth] = m_GridSize;
    const auto suits = [&](const Texture3D* texture)
    {
        // The texture is four times as wide as the grid: 8 by 4 by 2 probes need 32 by 4 by 2
        // texels. A texture that has been destroyed counts as null and doesn't suit.
        return texture && texture->GetDataWidth() == int(4 * width) && texture->GetDataHeight() == int(height) &&
               texture->GetSliceCount() == int(depth) && texture->GetStoredGraphicsFormat() == m_Format &&
               texture->GetIsReadable(); // scripts find it among all textures, and may drop its pixels
    };
    // If one of the two doesn't suit, both are replaced, so the pair always matches in size and
    // format.
    if (std::all_of(std::begin(textures), std::end(textures), suits))
        return;
    DestroyTextures(textures);
    for (PPtr<Texture3D>& each : textures)
    {
        auto* const texture = CreateEngineObject<Texture3D>(kHiddenAndNeverSaved);
        texture->InitTexture(int(4 * width), int(height), int(depth), m_Format, 0);
        texture->SetName(name);
        texture->SetFilterMode(kTexFilterBilinear);
        texture->SetWrapMode(kTexWrapClamp);
        each = texture;
    }
}

void LightProbeProxyVolume::UpdateTextures(bool hasRealtimeLight)
{
    const Texture3D* const realtime = m_RealtimeLight[m_Shown];
    // The work is skipped only if all three hold: realtime light is there or missing as before,
    // the volume isn't refreshed every frame, and nothing is dirty.
    if ((realtime != nullptr) == hasRealtimeLight && m_RefreshMode != kRefreshEveryFrame && !m_IsDirty)
        return;
    // The format is kept between refreshes, so a volume that is refreshed every frame doesn't
    // search for one each time.
    if (m_Format == kFormatNone || m_IsDirty)
        m_Format = ChooseFormat();
    PrepareTextures(m_Light, "LPPV_CombinedSHCoefficients");
    if (hasRealtimeLight)
        PrepareTextures(m_RealtimeLight, "LPPV_RealtimeSHCoefficients");
    else
        DestroyTextures(m_RealtimeLight);

    // Flips between 0 and 1, so the texture shown until now isn't written to. From here on
    // GetSample returns the other one, which is filled below.
    m_Shown ^= 1;
    Texture3D* const targets[] = {m_Light[m_Shown], m_RealtimeLight[m_Shown]};
    LightProbeContext probes;
    probes.Init();
    ProbeGrid grid;
    std::copy(std::begin(m_GridSize), std::end(m_GridSize), grid.size);
    grid.bounds = MinMaxAABB(GetGridBounds());
    grid.toWorld = GetVolumeToWorldMatrix();
    grid.hint = FindLightProbeHint(GetTransform());
    grid.hasHalfFloats = m_Format == kFormatRGBA16_SFloat;
    grid.light = targets[0]->GetElementData(0, Texture::kToWrite).data;
    // Without realtime light the pair was destroyed above and the target is null, so the grid gets
    // a null pointer.
    grid.realtime = targets[1] ? targets[1]->GetElementData(0, Texture::kToWrite).data : nullptr;
    m_HasAmbientLight = FillProbeGrid(grid, probes);
    for (Texture3D* const target : targets)
        if (target)
            target->Apply(false);
    // Cleared at the end, as the flag is still needed above to choose the format.
    m_IsDirty = false;
}

ProbeVolumeSample LightProbeProxyVolume::GetSample() const
{
    ProbeVolumeSample sample;
    const Texture3D* const light = m_Light[m_Shown];
    // Before the first fill there is no texture, and the caller gets a default sample.
    if (!light)
        return sample;
    sample.light = light->GetTextureID();
    if (const Texture3D* const realtime = m_RealtimeLight[m_Shown])
        sample.realtimeLight = realtime->GetTextureID();
    sample.texelSize = light->GetTexelSizeX();
    sample.bounds = GetGridBounds();
    sample.worldToVolume = GetTransform().GetWorldToLocalMatrix();
    if (m_BoundingBoxMode == kCustomBox)
        sample.worldToVolume.SetPosition(sample.worldToVolume.GetPosition() - m_BoundingBoxOrigin);
    sample.isLocal = m_BoundingBoxMode != kAutoWorldBox;
    sample.needsOwnProbe = m_QualityMode == kQualityNormal;
    return sample;
}
