/*
 * Turns the surfaces of one GI system into the solver's albedo and emissive buffers.
 * GetMetaPassObjects lists the system's renderers with their places in its lightmap, the meta pass
 * draws them at twice the needed size, and CaptureTarget shrinks the pictures into RadiosityData
 * and builds the buffers from them. CaptureSystemMaterials does it in one go; MaterialCapture
 * splits it into Start, repeated IsPending and then Finish, holding the borrowed textures in
 * between. Both ways share CaptureTarget, so they write the same data in the same order.
 */
#include "Modules/GlobalIllumination/Inputs/MaterialCapture.h"

#include "Modules/GlobalIllumination/Data/RadiosityData.h"
#include "Modules/GlobalIllumination/Inputs/MaterialTexels.h"
#include "Modules/GlobalIllumination/Inputs/MetaPass.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Lightmaps/EnlightenSceneMapping.h"
#include "Runtime/Modules/TerrainModuleInterface.h"

#include <cstring>

// --- What is drawn ---

/// Returns null unless it is loaded, and of exactly that class.
static const Object* FindLoaded(int32_t instanceID, const NativeTypeRecord* type)
{
    // The types are compared by address, so an object of a derived class gives null too. That is
    // what makes the cast to MeshRenderer in GetMetaPassObject valid.
    const Object* found = Object::IDToPointer(instanceID);
    return found && &found->GetType() == type ? found : nullptr;
}

static Vector4f Nest(const Vector4f& outer, const Vector4f& inner)
{
    return {outer.x * inner.x, outer.y * inner.y, outer.x * inner.z + outer.z, outer.y * inner.w + outer.w};
}

static MetaPassObject GetMetaPassObject(const EnlightenRendererInformation& entry, const Hash128& system,
                                        const EnlightenSceneMapping& mapping)
{
    // One ID is tried as both kinds. The classes are matched exactly, so at most one of the two
    // pointers is set; if neither is, the entry stays in the list and draws nothing.
    const int32_t id = entry.renderer.GetInstanceID();
    MetaPassObject object = {GetRealtimeLightmapScaleOffset(entry)};
    object.renderer = static_cast<const MeshRenderer*>(FindLoaded(id, &MeshRenderer::GetClassType()));
    object.terrain = FindLoaded(id, TypeRegistry::FindTypeByName("Terrain"));
    TerrainMetaPass ground;
    const TerrainModuleInterface* terrains = GetTerrainModuleInterface();
    // The order counts: the mapping first fills terrainPart, which the drawing needs later, then
    // the terrain tells where its own mesh lies in the lightmap. If a step fails, the renderer's
    // plain placing stays.
    if (object.terrain && mapping.GetTerrainChunkScaleOffset(id, system, object.terrainPart) && terrains &&
        terrains->GetMetaPass(*object.terrain, ground))
        object.lightmapScaleOffset = Nest(object.lightmapScaleOffset, ground.lightmapScaleOffset);
    return object;
}

// A system's renderers are a contiguous run in m_Renderers, starting at rendererIndex. An unknown
// system gives an empty list, which isn't an error here: the picture is then merely cleared.
static dynamic_array<MetaPassObject> GetMetaPassObjects(const Hash128& system, const EnlightenSceneMapping& mapping)
{
    dynamic_array<MetaPassObject> objects(kMemTempAlloc);
    if (const EnlightenSystemInformation* found = mapping.FindSystem(system))
        for (uint32_t i = 0; i < found->rendererSize; ++i)
            objects.push_back(GetMetaPassObject(mapping.m_Renderers[found->rendererIndex + i], system, mapping));
    return objects;
}

// --- What becomes of it ---

namespace
{
/// The targets for a system's colours. They are drawn at twice the size.
struct CaptureTarget
{
    explicit CaptureTarget(RadiosityData& data) : data(data)
    {
        // The size comes last, as GetAlbedoTextureSize fills width and height. When something
        // before it is missing, they stay 0 and isReady is false, so callers must look at isReady
        // before anything else.
        isReady = data.GetAlbedoTextureData() && data.GetEmissiveTextureData() && data.GetAlbedoBuffer() &&
                  data.GetEmissiveBuffer() && data.GetDynamicMaterialWorkspace() &&
                  data.GetAlbedoTextureSize(width, height) && width > 0 && height > 0;
    }

    uint32_t GetPictureWidth() const { return 2 * width; }
    uint32_t GetPictureHeight() const { return 2 * height; }

    void SetAlbedo(const void* picture) const
    {
        DilateAndDownsampleAlbedo(picture, 2 * width, 2 * height, data.GetAlbedoTextureData(), data.texelGroupMap);
    }
    void SetEmission(const void* picture) const
    {
        DilateAndDownsampleEmission(picture, 2 * width, 2 * height, data.GetEmissiveTextureData(), data.texelGroupMap);
    }
    // Emission has four 16-bit channels, so 8 bytes a texel, and all bits zero is black with alpha
    // 0.
    void ClearEmission() const { std::memset(data.GetEmissiveTextureData(), 0, size_t(width) * height * 8); }

    /// Turns the captured textures into the buffers that the solver reads.
    bool UpdateBuffers(bool withEmission) const
    {
        // The last number in the braces is the length of a row in bytes: 4 a texel for albedo, 8
        // for emission. Without emission the emissive buffer isn't rebuilt, although its texture
        // has been cleared. A failure with albedo skips emission.
        return Enlighten::InitialiseAlbedoBufferFromTexture(data.materialData,
                                                            {data.GetAlbedoTextureData(), width, height, width * 4},
                                                            data.GetAlbedoBuffer()) &&
               (!withEmission ||
                Enlighten::InitialiseEmissiveBufferFromTexture(
                    data.GetDynamicMaterialWorkspace(), data.materialData,
                    {data.GetEmissiveTextureData(), width, height, width * 8}, data.GetEmissiveBuffer()));
    }

    RadiosityData& data;
    uint32_t width = 0, height = 0;
    bool isReady;
};
} // namespace

bool CaptureSystemMaterials(const Hash128& system, const EnlightenSceneMapping& mapping, bool withEmission,
                            RadiosityData& data)
{
    const CaptureTarget target(data);
    if (!target.isReady)
        return false;
    const dynamic_array<MetaPassObject> objects = GetMetaPassObjects(system, mapping);
    const auto width = int(target.GetPictureWidth()), height = int(target.GetPictureHeight());
    {
        // The block frees this picture before the larger one for emission is allocated. For a
        // system of 64 x 64 texels, that is 128 * 128 * 4 = 65536 bytes here and twice as many
        // there.
        Image picture(width, height, kFormatRGBA8_UNorm, kMemTempAlloc);
        if (!RenderMetaPass(kMetaAlbedo, objects, picture))
            return false;
        target.SetAlbedo(picture.GetPixels());
    }
    if (withEmission)
    {
        Image picture(width, height, kFormatRGBA16_SFloat, kMemTempAlloc);
        if (!RenderMetaPass(kMetaEmission, objects, picture))
            return false;
        target.SetEmission(picture.GetPixels());
    }
    else
        target.ClearEmission();
    return target.UpdateBuffers(withEmission);
}

// --- Without waiting ---

MaterialCapture::Readback::~Readback()
{
    // The readback is let go before the texture it reads from goes back to the pool. The texture
    // is looked up by its ID, as a stored pointer would dangle if the texture had been destroyed
    // meanwhile.
    data.Release();
    if (auto* const texture = static_cast<RenderTexture*>(Object::FindLoaded(textureID)))
        RenderBufferManager::Get()->ReleaseTempBuffer(texture);
}

bool MaterialCapture::Start(const Hash128& system, const EnlightenSceneMapping& mapping, bool withEmission,
                            RadiosityData& data)
{
    const CaptureTarget target(data);
    if (!target.isReady)
        return false;
    const dynamic_array<MetaPassObject> objects = GetMetaPassObjects(system, mapping);
    const auto start = [&](MetaPassOutput output, Readback& readback)
    {
        // A refused drawing leaves textureID at 0. IsPending then counts it as finished, and
        // Finish turns it down.
        if (const RenderTexture* texture = RenderMetaPassAsync(output, objects, target.GetPictureWidth(),
                                                               target.GetPictureHeight(), readback.data))
            readback.textureID = texture->GetInstanceID();
    };
    start(kMetaAlbedo, m_Albedo);
    // Kept for Finish, which must expect the same pictures even if the lighting settings change in
    // between.
    m_HasEmission = withEmission;
    if (withEmission)
        start(kMetaEmission, m_Emission);
    return true;
}

bool MaterialCapture::IsPending()
{
    // Asking also moves the readback on, as Readback::IsPending calls Update; Finish merely reads
    // the status. Emission isn't asked while albedo is still pending.
    return m_Albedo.IsPending() || m_Emission.IsPending();
}

bool MaterialCapture::Finish(RadiosityData& data)
{
    // Made anew, since the data may have been replaced since Start. A picture of another size than
    // twice the present one is refused, as its texels wouldn't fit the destination.
    const CaptureTarget target(data);
    const auto isDone = [&](const Readback& readback)
    {
        return readback.textureID != 0 && readback.data.GetStatus() == kAsyncReadbackDone &&
               readback.data.GetWidth() == target.GetPictureWidth() &&
               readback.data.GetHeight() == target.GetPictureHeight();
    };
    // Both pictures are checked before either is written, so a missing emission picture doesn't
    // leave new albedo beside old emission.
    if (!target.isReady || !isDone(m_Albedo) || (m_HasEmission && !isDone(m_Emission)))
        return false;
    target.SetAlbedo(m_Albedo.data.GetLayerData(0));
    if (m_HasEmission)
        target.SetEmission(m_Emission.data.GetLayerData(0));
    else
        target.ClearEmission();
    return target.UpdateBuffers(m_HasEmission);
}
