// The settings of a renderer that scripts, animations and others change: materials, properties, light, sorting.

#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"

#include <algorithm>

// --- Materials ---

void Renderer::SetMaterialCount(size_t count)
{
    // An unchanged count is neither reported nor marked as dirty.
    if (count == m_Materials.size())
        return;
    m_Materials.resize(count);
    // Takes its size from m_Materials, so it has to follow the resize.
    ResizePerMaterialProperties();
    // A renderer can't draw more parts of a static batch than it has materials: with 3 parts and a
    // count of 2, 2 remain. 0 stays 0 and still means the renderer's own mesh.
    m_Data.staticBatchSubMeshCount = uint16_t(std::min<size_t>(m_Data.staticBatchSubMeshCount, count));
    ReportChange();
    MarkDirty();
}

void Renderer::SetMaterialArray(const dynamic_array<PPtr<Material>>& materials)
{
    // Unlike SetMaterialCount, this neither reports the change nor marks the renderer as dirty.
    m_Materials = materials;
    ResizePerMaterialProperties();
    m_Data.staticBatchSubMeshCount = uint16_t(std::min<size_t>(m_Data.staticBatchSubMeshCount, m_Materials.size()));
}

void Renderer::SetMaterial(int32_t materialID, int32_t index)
{
    // The index must be that of an existing slot; callers check it or make room first.
    m_Materials[index].SetInstanceID(materialID);
    // Streaming depends on which textures the renderer uses, so it is told after the slot has its
    // new material.
    GetTextureStreamingManager().RendererMaterialChanged(*this);
    ReportChange();
}

Material* Renderer::GetAndAssignInstantiatedMaterial(int32_t index, bool quiet)
{
    Material* source = size_t(index) < m_Materials.size() ? static_cast<Material*>(m_Materials[index]) : nullptr;
    if (!source && index < GetMaterialCount())
        source = FindMaterial(index); // billboards draw their asset's
    // Getting the source back means that no new instance was made, and the slots can stay as they
    // are.
    Material* material = Material::InstantiateForOwner(source, *this, quiet);
    if (material == source)
        return material;
    // Grows the slots up to the index but never shrinks them: index 2 with one slot makes three.
    // It must precede SetMaterial, which expects the slot to exist.
    SetMaterialCount(std::max(m_Materials.size(), size_t(index) + 1));
    SetMaterial(material->GetInstanceID(), index);
    return material;
}

// --- Properties ---

/// The block of a script, and behind it the properties that come from the renderer's type.
static SharedObjectRef<const ShaderPropertySheet> CompleteBlock(const Renderer& renderer,
                                                                const ShaderPropertySheet* block)
{
    // Types that write no properties of their own use the script's block directly, without a copy.
    // For the others even a null block gives a sheet, with just the type's properties.
    const auto writeProperties = GetRendererTypeRecord(renderer.GetRendererType()).writeProperties;
    if (!writeProperties)
        return SharedObjectRef(block);
    ShaderPropertySheet own(kMemTempAlloc);
    writeProperties(renderer, own);
    ShaderPropertySheet* const complete = NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader);
    const auto result = Adopt<const ShaderPropertySheet>(complete);
    if (block)
        complete->CopyPropertiesFrom(*block);
    // Fills in only what the block lacks, so a value from the script wins over the type's. Name
    // and type both have to match: a float doesn't stand in for a vector of the same name.
    for (uint32_t i = 0; i < kShaderPropTypeCount; ++i)
    {
        const auto type = ShaderPropertyType(i);
        for (uint32_t index = 0; index < own.GetPropertyCount(type); ++index)
            if (const FastPropertyName name = own.GetProperty(index, type).name; !complete->FindProperty(name, type))
                complete->CopyProperty(own, name, type);
    }
    // Must follow the last copied property, because CopyPropertyBlock decides by these hashes
    // whether to copy at all.
    complete->ComputeHashes();
    return result;
}

void Renderer::SetPropertyBlock(const ShaderPropertySheet* sheet)
{
    // The temporary reference lasts until the end of the statement, which keeps the completed
    // sheet alive while it is copied.
    CopyPropertyBlock(m_CustomProperties, CompleteBlock(*this, sheet).Get(), kMemShader);
}

ShaderPropertySheet& Renderer::GetWritableCustomProperties()
{
    // Passes the member by reference, so the renderer may have another sheet afterwards; don't
    // keep an older pointer. After writing, the caller has to call ComputeHashes.
    return ShaderPropertySheet::GetWritable(m_CustomProperties, kMemShader);
}

/// Some renderers draw materials for which they have no slots.
static ShaderPropertySheet*& MakeRoom(dynamic_array<ShaderPropertySheet*>& sheets, size_t slotCount, uint32_t index)
{
    // Covers every slot and the index, and never shrinks: with no sheets, two slots and index 3 it
    // makes four entries. The returned reference holds only until the array is resized again.
    sheets.resize(std::max({sheets.size(), slotCount, size_t(index) + 1}));
    return sheets[index];
}

void Renderer::SetPropertyBlockForMaterial(uint32_t index, const ShaderPropertySheet* sheet)
{
    // There is nothing to remove, and going on would allocate an array of nulls.
    if (!sheet && m_PropertiesPerMaterial.empty())
        return;
    // Null isn't completed here, unlike in SetPropertyBlock: it would become a sheet with the
    // type's properties, and the slot could never be cleared.
    CopyPropertyBlock(MakeRoom(m_PropertiesPerMaterial, m_Materials.size(), index),
                      sheet ? CompleteBlock(*this, sheet).Get() : nullptr, kMemShader);
    // An empty array stands for no sheets at all, which lets other methods return early. Only
    // nulls are left, so nothing has to be released.
    if (std::all_of(m_PropertiesPerMaterial.begin(), m_PropertiesPerMaterial.end(),
                    [](const ShaderPropertySheet* other) { return !other; }))
        m_PropertiesPerMaterial.clear();
}

// Brings the properties of a type up to date in every sheet that may be used: the one for the
// whole renderer, which is created if needed, and those of single materials.
void WriteRendererProperties(Renderer& renderer, void (*write)(const Renderer&, ShaderPropertySheet&))
{
    const auto writeInto = [&](ShaderPropertySheet& properties)
    {
        write(renderer, properties);
        properties.ComputeHashes();
    };
    writeInto(renderer.GetWritableCustomProperties());
    if (renderer.HasPropertyBlockPerMaterial())
        for (uint32_t i = 0; i < uint32_t(renderer.GetMaterialCount()); ++i)
            if (renderer.GetPropertyBlockForMaterial(i))
                writeInto(renderer.GetWritablePropertiesForMaterial(i));
}

const ShaderPropertySheet* Renderer::GetPropertyBlockForMaterial(uint32_t index) const
{
    // The array may be empty or shorter than the material count, so an index past its end simply
    // has no block.
    return index < m_PropertiesPerMaterial.size() ? m_PropertiesPerMaterial[index] : nullptr;
}

ShaderPropertySheet& Renderer::GetWritablePropertiesForMaterial(uint32_t index)
{
    return ShaderPropertySheet::GetWritable(MakeRoom(m_PropertiesPerMaterial, m_Materials.size(), index), kMemShader);
}

void Renderer::ResizePerMaterialProperties()
{
    if (m_PropertiesPerMaterial.empty())
        return;
    // Releases the sheets of slots that are gone, before the resize drops their pointers. With
    // three sheets and one material, entries 1 and 2 are released.
    for (size_t i = m_Materials.size(); i < m_PropertiesPerMaterial.size(); ++i)
        if (const ShaderPropertySheet* sheet = m_PropertiesPerMaterial[i])
            sheet->Release();
    m_PropertiesPerMaterial.resize(m_Materials.size());
}

// --- Light ---

void Renderer::SetShadowCastingMode(uint32_t mode)
{
    // The flag has two bits, enough for the four modes. The scene's node has its own copy, which
    // must be kept in step while the renderer is in the scene.
    m_Data.flags.shadowCastingMode = mode;
    ReportChange();
    if (IsInScene())
        GetRendererScene().GetNode(m_SceneHandle).shadowCastingMode = mode;
}

void Renderer::SetReceivesShadows(bool receives)
{
    m_Data.flags.receivesShadows = receives;
    ReportChange();
}

void Renderer::SetForceRenderingOff(bool isOff)
{
    // This switch lies outside RendererData, so only the member and the scene's node have to
    // agree.
    m_ForceRenderingOff = isOff;
    if (IsInScene())
        GetRendererScene().GetNode(m_SceneHandle).isForceRenderingOff = isOff;
}

void Renderer::SetDynamicOccludee(bool isOccludee)
{
    m_Data.flags.isDynamicOccludee = isOccludee;
    ReportChange();
    // Outside the scene there is no node to update, and the handle must not be used.
    if (IsInScene())
        GetRendererScene().GetNode(m_SceneHandle).isDynamicOccludee = isOccludee;
}

void Renderer::SetMotionVectorMode(uint32_t mode)
{
    m_Data.flags.motionVectorMode = mode;
    ReportChange();
}

void Renderer::SetLightProbeUsage(uint32_t usage)
{
    // The field has three bits because kLightProbesCustom is 4.
    m_Data.flags.lightProbeUsage = usage;
    ReportChange();
}

void Renderer::SetReflectionProbeUsage(uint32_t usage)
{
    m_Data.flags.reflectionProbeUsage = usage;
    ReportChange();
}

void Renderer::SetRayTracingMode(uint32_t mode)
{
    if (m_Data.flags.rayTracingMode == mode)
        return;
    m_Data.flags.rayTracingMode = mode;
    ReportChange();
}

void Renderer::SetRenderingLayerMask(uint32_t mask)
{
    m_Data.renderingLayerMask = mask;
    ReportChange();
}

void Renderer::SetProbeAnchor(int32_t anchorID)
{
    // Removes the anchor that was registered, by the ID kept for this, before a new one replaces
    // it. Each anchor added here is thus taken back under the same ID. Outside the scene only the
    // reference changes.
    if (IsInScene())
        ReflectionProbeAnchorManager::RemoveAnchor(m_RegisteredProbeAnchor);
    m_ProbeAnchor.SetInstanceID(anchorID);
    if (IsInScene())
    {
        m_RegisteredProbeAnchor = anchorID;
        ReflectionProbeAnchorManager::AddAnchor(anchorID);
    }
    ReportChange();
}

void Renderer::SetLightProbeVolumeOverride(PPtr<GameObject> gameObject)
{
    m_LightProbeVolumeOverride = gameObject;
    ReportChange();
}

int32_t Renderer::GetLightmapIndex(LightmapKind kind) const
{
    const uint16_t index = m_Data.lightmapIndex[kind];
    // The opposite of the conversion on setting: 0xFFFF comes back as -1. Other values are
    // returned unchanged, even the special 0xFFFE as 65534.
    return index == RendererData::kNoLightmap ? -1 : index;
}

void Renderer::SetLightmapIndex(int32_t index, LightmapKind kind)
{
    // False means that the stored index is the same as before, so streaming and the scene needn't
    // hear of it.
    if (!BaseRenderer::SetLightmapIndex(index, kind))
        return;
    GetTextureStreamingManager().RendererMaterialChanged(*this);
    ReportChange();
}

void Renderer::SetLightmapST(const Vector4f& scaleOffset, LightmapKind kind)
{
    if (m_Data.lightmapScaleOffset[kind] == scaleOffset)
        return;
    m_Data.lightmapScaleOffset[kind] = scaleOffset;
    GetTextureStreamingManager().RendererMaterialChanged(*this);
    ReportChange();
}

// --- Sorting ---

void Renderer::UpdateSortingKey(bool refreshSortingGroup)
{
    m_Data.sortingKey = MakeSortingKey(m_SortingLayer, m_SortingOrder);
    // A renderer outside any sorting group skips this, unless the caller asks for it because the
    // membership itself may have changed.
    if (refreshSortingGroup || GetSortingGroupID(0) != RendererData::kNoSortingGroup)
        SortingGroup::UpdateRenderer(*this);
}

void Renderer::SetSortingLayerID(int32_t uniqueID)
{
    const TagManager& tags = GetTagManager();
    // An unknown ID leaves the present layer and key untouched.
    if (!tags.IsSortingLayerUniqueIDValid(uint32_t(uniqueID)))
    {
        LogError("Invalid layer id. Please use the unique id of the layer (which is not the same as its index in the "
                 "list).");
        return;
    }
    // Stores the position in the list of layers, not the unique ID, because the key sorts by
    // position. GetSortingLayerID converts it back.
    m_SortingLayer = int16_t(tags.GetSortingLayerIndexFromUniqueID(uint32_t(uniqueID)));
    UpdateSortingKey(false);
    ReportChange();
}

int32_t Renderer::GetSortingLayerID() const
{
    return int32_t(GetTagManager().GetSortingLayerUniqueIDFromIndex(m_SortingLayer));
}

void Renderer::SetSortingLayerName(core::string_ref name)
{
    // Goes through the ID, so a name gets the same validity check and the same updates.
    SetSortingLayerID(int32_t(GetTagManager().SortingLayerNameToID(name)));
}

core::string Renderer::GetSortingLayerName() const
{
    return GetTagManager().GetSortingLayerNameFromIndex(m_SortingLayer);
}

void Renderer::SetSortingOrder(int16_t order)
{
    if (m_SortingOrder == order)
        return;
    m_SortingOrder = order;
    // The key is built from the member, so the new order has to be stored first.
    UpdateSortingKey(false);
    ReportChange();
}

void Renderer::SetSortingGroupID(uint32_t id, uint32_t entry)
{
    if (GetSortingGroupID(entry) == id)
        return;
    // The qualified call picks the base version; a plain one would call this override again
    // without end.
    BaseRenderer::SetSortingGroupID(id, entry);
    ReportChange();
}

void Renderer::SetSortingGroupOrder(uint32_t order, uint32_t entry)
{
    // Only 12 bits are stored, so the new order is cut the same way before comparing. 0x1005 is
    // stored as 5; without the mask, setting it again would report a change every time.
    if (GetSortingGroupOrder(entry) == (order & 0xFFF))
        return;
    BaseRenderer::SetSortingGroupOrder(order, entry);
    ReportChange();
}
