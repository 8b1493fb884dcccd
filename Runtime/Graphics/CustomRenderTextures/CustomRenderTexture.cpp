/*
 * Keeps the settings of a texture that a material paints, counts the paintings asked for, and
 * sorts its zones into batches for the shader. Requests come from AdvanceTime, from callers, or
 * from SettingChanged, which replaces those still open. PrepareForRendering must succeed before
 * GetRenderTarget is used, as it makes the texture and its second buffer; BuildBatches and
 * IsImageUpdated then tell what to paint where, and UpdatesDone closes the requests. With double
 * buffering the second buffer is the target, and the two copy methods carry the picture between
 * both.
 */
#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTexture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTextureManager.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <bit>
#include <cmath>

REGISTER_NATIVE_CLASS(CustomRenderTexture, "Core")

// --- Stored form ---

template <class TransferFunction>
void UpdateZoneInfo::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(updateZoneCenter, "updateZoneCenter");
    transfer.Transfer(updateZoneSize, "updateZoneSize");
    transfer.Transfer(rotation, "rotation");
    transfer.Transfer(passIndex, "passIndex");
    transfer.Transfer(needSwap, "needSwap");
    transfer.Align();
}

template <class TransferFunction>
void CustomRenderTexture::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Material, "m_Material");
    TransferEnum(transfer, m_InitSource, "m_InitSource");
    transfer.Transfer(m_InitMaterial, "m_InitMaterial");
    transfer.Transfer(m_InitColor, "m_InitColor");
    transfer.Transfer(m_InitTexture, "m_InitTexture");
    TransferEnum(transfer, m_UpdateMode, "m_UpdateMode");
    TransferEnum(transfer, m_InitializationMode, "m_InitializationMode");
    TransferEnum(transfer, m_UpdateZoneSpace, "m_UpdateZoneSpace");
    TransferEnum(transfer, m_CurrentUpdateZoneSpace, "m_CurrentUpdateZoneSpace");
    transfer.Transfer(m_UpdateZones, "m_UpdateZones");
    transfer.Align();
    transfer.Transfer(m_UpdatePeriod, "m_UpdatePeriod");
    transfer.Align();
    transfer.Transfer(m_ShaderPass, "m_ShaderPass");
    transfer.Transfer(m_CubemapFaceMask, "m_CubemapFaceMask");
    transfer.Transfer(m_DoubleBuffered, "m_DoubleBuffered");
    transfer.Align();
    transfer.Transfer(m_WrapUpdateZones, "m_WrapUpdateZones");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(CustomRenderTexture)

// --- Life ---

CustomRenderTexture::~CustomRenderTexture() = default;

void CustomRenderTexture::MainThreadCleanup()
{
    // It leaves the manager first, so that the manager doesn't hold a texture that is being taken
    // down. The second buffer belongs to this object and goes with it.
    GetCustomRenderTextureManager().Unregister(*this);
    Super::MainThreadCleanup();
    DeleteObjectInternal(m_DoubleBufferTexture);
}

void CustomRenderTexture::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    RegisterTextureID(); // others may read it before it has been painted
    GetCustomRenderTextureManager().Register(*this);
}

void CustomRenderTexture::CheckConsistency()
{
    Super::CheckConsistency();
    // Going through the setter turns a stored period that is negative or not a number into 0.
    SetUpdatePeriod(m_UpdatePeriod);
    // SetUpdateZoneSpace moves both values together, so they differ only when the wanted space was
    // changed in the stored form alone. The zones are then still in the old space and must follow.
    if (m_CurrentUpdateZoneSpace != m_UpdateZoneSpace)
        ConvertZonesTo(m_UpdateZoneSpace);
    SettingChanged();
}

void CustomRenderTexture::Reset()
{
    Super::Reset();
    m_Material = m_InitMaterial = PPtr<Material>();
    m_InitTexture = PPtr<Texture>();
    m_InitSource = kInitFromTextureAndColor;
    m_InitColor = {1.0F, 1.0F, 1.0F, 1.0F};
    m_UpdateMode = kCustomTextureOnLoad;
    m_InitializationMode = kCustomTextureOnDemand;
    m_UpdateZoneSpace = m_CurrentUpdateZoneSpace = kZonesNormalized;
    m_UpdateZones.clear();
    m_UpdatePeriod = m_UpdateTimer = 0.0F;
    m_ShaderPass = 0;
    m_CubemapFaceMask = 0xFFFFFFFF;
    // A second buffer that exists stays until the next EnsureDoubleBufferConsistency, which
    // deletes it as the flag is now off.
    m_DoubleBuffered = m_WrapUpdateZones = false;
}

// --- Settings ---

void CustomRenderTexture::SettingChanged()
{
    ReportObjectChanged(this);
    // Both values are set, not added to: requests that were still open are lost, and ten changes
    // in a frame ask for one painting, not ten.
    m_NeedsInitialization = m_InitializationMode == kCustomTextureOnLoad;
    m_RequestedUpdates = m_UpdateMode == kCustomTextureOnLoad ? 1 : 0;
}

Material* CustomRenderTexture::GetMaterial() const
{
    return m_Material;
}

void CustomRenderTexture::SetMaterial(Material* material)
{
    Change(m_Material, PPtr<Material>(material));
}

void CustomRenderTexture::SetShaderPass(uint32_t pass)
{
    if (pass == m_ShaderPass)
        return;
    // Without a material there is nothing to check the number against, so the old pass stays.
    if (const Material* material = m_Material)
    {
        m_ShaderPass = pass;
        if (pass >= uint32_t(material->GetPassCount()))
        {
            LogWarning("Trying to set a non existing pass %d on material %s for Custom Render Texture %s. "
                       "Setting pass to 0 instead.",
                       int32_t(pass), material->GetName(), GetName());
            m_ShaderPass = 0;
        }
    }
    ReportObjectChanged(this);
}

Material* CustomRenderTexture::GetInitializationMaterial() const
{
    return m_InitMaterial;
}

void CustomRenderTexture::SetInitializationMaterial(Material* material)
{
    if (m_InitMaterial == PPtr<Material>(material))
        return;
    m_InitMaterial = material;
    // A material clears the colour and the texture, but doesn't change m_InitSource; until that is
    // kInitFromMaterial, GetUsedInitializationMaterial still returns null.
    if (material)
    {
        m_InitTexture = PPtr<Texture>();
        m_InitColor = {1.0F, 1.0F, 1.0F, 1.0F};
    }
    SettingChanged();
}

Material* CustomRenderTexture::GetUsedInitializationMaterial() const
{
    return m_InitSource == kInitFromMaterial ? GetInitializationMaterial() : nullptr;
}

void CustomRenderTexture::SetUpdateZones(std::span<const UpdateZoneInfo> zones)
{
    // The numbers are taken to be in the present zone space and aren't converted.
    m_UpdateZones.assign(zones.begin(), zones.end());
}

void CustomRenderTexture::SetUpdateZoneSpace(CustomRenderTextureZoneSpace space)
{
    if (space == m_UpdateZoneSpace)
        return;
    ConvertZonesTo(space);
    ReportObjectChanged(this);
}

void CustomRenderTexture::ConvertZonesTo(CustomRenderTextureZoneSpace space)
{
    // The zones must be in the other space when this is called, as nothing here checks it: a
    // second call for pixels would scale them twice. On a texture 256 wide, a centre at 0.5
    // becomes 128, and 128 times 1/256 is 0.5 again. The size is that of this moment, so a later
    // resize leaves zones in pixels where they are.
    const auto size = Vector3f(float(GetDataWidth()), float(GetDataHeight()), float(GetDescriptor().volumeDepth));
    const Vector3f factor = space == kZonesInPixels ? size : Vector3f(1.0F / size.x, 1.0F / size.y, 1.0F / size.z);
    for (UpdateZoneInfo& zone : m_UpdateZones)
    {
        zone.updateZoneCenter = Scale(zone.updateZoneCenter, factor);
        zone.updateZoneSize = Scale(zone.updateZoneSize, factor);
    }
    m_UpdateZoneSpace = m_CurrentUpdateZoneSpace = space;
}

// --- The second buffer ---

void CustomRenderTexture::EnsureDoubleBufferConsistency()
{
    RenderTexture* second = m_DoubleBufferTexture;
    if (!m_DoubleBuffered)
    {
        if (second)
            DeleteObjectInternal(second);
        m_DoubleBufferTexture = PPtr<RenderTexture>();
        return;
    }
    RenderTextureDesc desc = GetDescriptor();
    desc.colorFormat = GetColorFormat();
    desc.depthStencilFormat = GetDepthStencilFormat();
    // The comparison is with what was asked for last time. Comparing with what the device made
    // could differ on every call, and the buffer would be made anew each time, losing its picture.
    if (second && second->IsCreated() && desc == m_DoubleBufferDesc)
        return;
    if (!second)
    {
        second = CreateEngineObject<RenderTexture>();
        second->SetHideFlags(kHiddenAndNeverSaved);
        second->SetName(core::Format("%s_2", GetName()).c_str());
        m_DoubleBufferTexture = second;
    }
    // The old surface is released before the new description is set; the object itself, and thus
    // the reference to it, stays the same.
    second->Release();
    second->SetRenderTextureDesc(desc);
    m_DoubleBufferDesc = desc;
    if (second->Create() && IsCreated())
        Graphics::CopyTexture(this, second); // what has been painted so far
}

void CustomRenderTexture::CopyToDoubleBuffer()
{
    RenderTexture* second = m_DoubleBufferTexture;
    if (m_DoubleBuffered && second)
        Graphics::CopyTexture(this, second);
}

void CustomRenderTexture::CopyFromDoubleBuffer()
{
    RenderTexture* second = m_DoubleBufferTexture;
    if (m_DoubleBuffered && second)
        Graphics::CopyTexture(second, this);
}

// --- Painting ---

void CustomRenderTexture::TriggerUpdate(int32_t count)
{
    // A negative count adds nothing, so it can't take back what others have asked for.
    m_RequestedUpdates += std::max(count, 0);
}

void CustomRenderTexture::UpdatesDone()
{
    m_UpdateCount += uint32_t(m_RequestedUpdates);
    m_RequestedUpdates = 0;
    // The timer starts again from 0 and the excess is dropped. With a period of 0.1 and frames of
    // 0.04 seconds, paintings come every 0.12 seconds.
    m_UpdateTimer = 0.0F;
}

void CustomRenderTexture::AdvanceTime(float deltaTime)
{
    m_UpdateTimer += deltaTime;
    // Past the period, each call adds a request until UpdatesDone resets the timer. A period of 0
    // is met on every call.
    if (m_UpdateMode == kCustomTextureRealtime && m_UpdateTimer >= m_UpdatePeriod)
        TriggerUpdate(1);
    if (m_InitializationMode == kCustomTextureRealtime)
        TriggerInitialization();
}

bool CustomRenderTexture::PrepareForRendering()
{
    // This has to be asked before Create, after which the answer would be the same for a new
    // surface and an old one.
    const bool wasReleased = !IsCreated();
    if (!Create())
        return false;
    EnsureDoubleBufferConsistency();
    if (wasReleased)
        CopyFromDoubleBuffer(); // which still has the picture
    const Material* material = m_Material;
    // The target may be the second buffer, which is null before the call above has made it.
    const bool isReady = GetRenderTarget()->IsCreated();
    if (!material || m_ShaderPass < uint32_t(material->GetPassCount()))
        return isReady;
    // The pass can become invalid after SetShaderPass, when the material is changed. A material
    // without passes gets here with pass 0 too, and silence then avoids a warning on every frame.
    if (m_ShaderPass != 0)
        LogWarning("The current pass %d is not valid for the material %s on Custom Render Texture %s. Setting "
                   "pass to 0.",
                   int32_t(m_ShaderPass), material->GetName(), GetName());
    m_ShaderPass = 0;
    return isReady;
}

// Collects the textures bound to either material and the one for the first contents, whichever
// source is in use. One that is bound twice is listed twice.
dynamic_array<CustomRenderTexture*> CustomRenderTexture::GetDependencies() const
{
    dynamic_array<CustomRenderTexture*> dependencies(kMemTempAlloc);
    const auto add = [&](Texture* texture)
    {
        auto* custom = dynamic_object_cast<CustomRenderTexture>(texture);
        // A texture that reads itself is left out, as it can't be painted before itself.
        if (custom && custom != this)
            dependencies.push_back(custom);
    };
    add(m_InitTexture);
    for (const Material* material : {GetMaterial(), GetInitializationMaterial()})
    {
        if (!material)
            continue;
        const ShaderPropertySheet& properties = material->GetProperties();
        for (uint32_t i = 0; i < properties.GetPropertyCount(kShaderPropTexture); ++i)
        {
            const void* value = properties.GetProperty(i, kShaderPropTexture).data;
            if (value)
                add(FindTextureByID(static_cast<const TexturePropertyValue*>(value)->binding.textureID));
        }
    }
    return dependencies;
}

Vector3f CustomRenderTexture::GetZoneSpaceSize() const
{
    if (m_UpdateZoneSpace != kZonesInPixels)
        return Vector3f::kOne;
    return {float(GetDataWidth()), float(GetDataHeight()), float(GetDescriptor().volumeDepth)};
}

auto CustomRenderTexture::BuildBatches() const -> dynamic_array<ZoneBatch>
{
    dynamic_array<ZoneBatch> batches(kMemTempAlloc);
    const Vector3f size = GetZoneSpaceSize();
    if (m_UpdateZones.empty())
    {
        // No zones means a single one over everything: centre 0.5 and size 1, or centre 128 and
        // size 256 along a side of 256 pixels. The other fields keep their defaults, so it uses
        // the texture's pass.
        const UpdateZoneInfo everything = {size * 0.5F, size};
        AddZone(batches, everything, everything.updateZoneCenter, 0);
    }
    for (uint32_t i = 0; i < m_UpdateZones.size(); ++i)
    {
        const UpdateZoneInfo& zone = m_UpdateZones[i];
        const Vector3f& center = zone.updateZoneCenter;
        AddZone(batches, zone, center, i);
        if (!m_WrapUpdateZones)
            continue;
        // How far the zone reaches when it is turned.
        const float radius = 0.5F * std::hypot(zone.updateZoneSize.x / size.x, zone.updateZoneSize.y / size.y);
        // From here positions are fractions of the texture in either space. The radius is half the
        // diagonal, enough for any rotation: a zone of 0.2 by 0.2 reaches 0.141, so around x = 0.9
        // it crosses the right edge at 1.041 and gets a copy around -0.1. Depth isn't wrapped.
        const float x = center.x / size.x, y = center.y / size.y;
        const bool right = x + radius > 1.0F, left = x - radius < 0.0F;
        const bool top = y + radius > 1.0F, bottom = y - radius < 0.0F;
        const auto addCopy = [&](bool isNeeded, float columns, float rows)
        {
            // A copy is shifted by whole textures in the zone's own units and keeps the index of
            // its zone.
            if (isNeeded)
                AddZone(batches, zone, {center.x + columns * size.x, center.y + rows * size.y, center.z}, i);
        };
        addCopy(right, -1.0F, 0.0F);
        addCopy(left, 1.0F, 0.0F);
        addCopy(top, 0.0F, -1.0F);
        addCopy(bottom, 0.0F, 1.0F);
        // A zone over a corner shows in three more places, so the diagonal copy comes on top of
        // the two straight ones.
        addCopy(right && top, -1.0F, -1.0F);
        addCopy(right && bottom, -1.0F, 1.0F);
        addCopy(left && top, 1.0F, -1.0F);
        addCopy(left && bottom, 1.0F, 1.0F);
    }
    return batches;
}

void CustomRenderTexture::AddZone(dynamic_array<ZoneBatch>& batches, const UpdateZoneInfo& zone, const Vector3f& center,
                                  uint32_t index) const
{
    const uint32_t pass = zone.passIndex == -1 ? m_ShaderPass : uint32_t(zone.passIndex);
    // Only the last batch can take a zone, which keeps the order of painting: passes 0, 1, 0 make
    // three batches. A zone that needs a swap opens its own batch, which later zones of the same
    // pass may join, and 17 plain zones split into 16 and 1.
    if (batches.empty() || zone.needSwap || batches.back().pass != pass || batches.back().count == ZoneBatch::kMaxZones)
        batches.push_back({pass, zone.needSwap});
    ZoneBatch& batch = batches.back();
    batch.centers[batch.count] = {center.x, center.y, center.z, 0.0F};
    const Vector3f& size = zone.updateZoneSize;
    batch.sizesAndRotations[batch.count] = {size.x, size.y, size.z, zone.rotation};
    batch.zoneIndices[batch.count] = std::bit_cast<float>(index);
    ++batch.count;
}

bool CustomRenderTexture::IsImageUpdated(int32_t image) const
{
    // Bit 0 of the mask is the first face: a mask of 5 paints faces 0 and 2.
    if (GetDimension() == kTexDimCube)
        return m_CubemapFaceMask >> image & 1;
    // Other textures that aren't volumes have just image 0 painted.
    if (GetDimension() != kTexDim3D)
        return image == 0;
    if (m_UpdateZones.empty())
        return true;
    // All from the first slice of a zone to the last.
    const float depth = float(GetDescriptor().volumeDepth);
    const float scale = m_UpdateZoneSpace == kZonesInPixels ? 1.0F : depth;
    // The range starts out empty, from the depth back to 0, so the first zone sets both ends.
    float first = depth, end = 0.0F;
    for (const UpdateZoneInfo& zone : m_UpdateZones)
    {
        // With 32 slices, a normalized centre of 0.5 and a size of 0.25 give (0.5 - 0.125) * 32 =
        // 12 and an end of 12 + 8 = 20, so slices 12 to 19 are painted. Gaps between zones count
        // as well: zones at both ends of a volume select every slice.
        const float zoneFirst = std::trunc((zone.updateZoneCenter.z - 0.5F * zone.updateZoneSize.z) * scale);
        first = std::min(first, zoneFirst);
        end = std::max(end, zoneFirst + std::trunc(zone.updateZoneSize.z * scale));
    }
    return float(image) >= first && float(image) < end;
}
