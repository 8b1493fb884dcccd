/*
 * Frees the loaded data of systems and probe sets, and builds a system's material memory: a
 * workspace, two buffers, and zeroed albedo and emissive texels. That memory is derived from the
 * system core, the material data and the input workspace, so these must be loaded first. It is
 * made as a whole or not at all, and can be dropped and rebuilt while the loaded data stay.
 * Pointers are set to null on release, so that no stale ones remain.
 */
#include "Modules/GlobalIllumination/Data/RadiosityData.h"

#include <cstring>

using namespace Enlighten;

template <class T>
static void Free(T*& memory, const char* tag)
{
    Geo::Free(memory, tag);
    memory = nullptr;
}

// --- Systems ---

void RadiosityData::Release()
{
    ReleaseGIObject(inputWorkspace);
    // The visibility data and their bytes are one allocation, so a plain free is enough, unlike
    // for the objects that have blocks.
    Free(visibilityData, "visibilityData");
    ReleaseGIObject(systemCore);
    ReleaseGIObject(materialData);
    if (rgbxTexture)
        rgbxTexture->Release();
    rgbxTexture = nullptr;
    DestroyTexelGroupMap(texelGroupMap);
    // DestroyTexelGroupMap gets a copy of the pointer, so the member has to be cleared here.
    texelGroupMap = nullptr;
    ReleaseMaterialMemory();
}

void RadiosityData::ReleaseMaterialMemory()
{
    Free(m_DynamicMaterialWorkspace, "dynamicMaterialWorkspace");
    Free(m_AlbedoBuffer, "albedoBuffer");
    Free(m_EmissiveBuffer, "emissiveBuffer");
    Free(m_AlbedoTextureData, "albedoTextureData");
    Free(m_EmissiveTextureData, "emissiveTextureData");
}

bool RadiosityData::GetAlbedoTextureSize(uint32_t& width, uint32_t& height) const
{
    return GetTextureSize(systemCore, 1, width, height);
}

/// Lets the kit make something in memory of the size that it wants; -1 means that it can't.
template <class T, class Data>
static T* Create(const Data* data, int32_t size, T* (*create)(const Data*, void*), const char* tag)
{
    void* memory = size >= 0 ? Geo::Allocate(size_t(size), 16, tag) : nullptr;
    // The created pointer is what gets freed later, so the create function must return the start
    // of the memory it was given.
    T* const created = memory ? create(data, memory) : nullptr;
    if (!created)
        Geo::Free(memory, tag);
    return created;
}

template <class T>
static T* CreateTexels(uint32_t width, uint32_t height, const char* tag)
{
    // Four values per texel: 256 x 128 takes 131072 bytes as uint8_t and 262144 as uint16_t.
    const size_t size = size_t(width) * height * 4 * sizeof(T);
    void* memory = Geo::Allocate(size, 16, tag);
    return static_cast<T*>(memory ? std::memset(memory, 0, size) : nullptr);
}

bool RadiosityData::CreateMaterialMemory()
{
    if (!systemCore || !materialData || !inputWorkspace)
        return false;
    // Frees what an earlier call made, which the assignments below would otherwise leak.
    ReleaseMaterialMemory();
    m_DynamicMaterialWorkspace = Create(materialData, CalcDynamicMaterialWorkspaceSize(materialData),
                                        &CreateDynamicMaterialWorkspace, "dynamicMaterialWorkspaceSize 16");
    m_AlbedoBuffer =
        Create(inputWorkspace, CalcAlbedoBufferSize(inputWorkspace), &CreateAlbedoBuffer, "albedoBuffersSize 16");
    m_EmissiveBuffer =
        Create(inputWorkspace, CalcEmissiveBufferSize(inputWorkspace), &CreateEmissiveBuffer, "emissiveBuffersSize 16");
    uint32_t width = 0, height = 0;
    // Without a size both textures stay null, and the check below then discards the rest as well.
    if (GetAlbedoTextureSize(width, height))
    {
        m_AlbedoTextureData = CreateTexels<uint8_t>(width, height, "width * height * sizeA 16");
        m_EmissiveTextureData = CreateTexels<uint16_t>(width, height, "width * height * sizeE 16");
    }
    if (m_DynamicMaterialWorkspace && m_AlbedoBuffer && m_EmissiveBuffer && m_AlbedoTextureData &&
        m_EmissiveTextureData)
        return true;
    ReleaseMaterialMemory(); // so that the next request tries all of it again
    return false;
}

// --- Probe sets ---

ProbeSetPositions* ProbeSetPositions::Create()
{
    return Geo::New<ProbeSetPositions>("ProbeSetPositions");
}

void ProbeSetPositions::Destroy(ProbeSetPositions* positions)
{
    Geo::Delete(positions, "ProbeSetPositions ptr");
}

bool ProbeSetPositions::Read(Geo::IGeoInputStream& stream)
{
    m_Positions.clear();
    uint32_t count = 0;
    // With 100 bytes left, at most 6 positions of 16 bytes fit, so a damaged count fails before
    // the array grows.
    if (stream.Read(&count, sizeof(count), 1) != 1 || count > stream.GetLeft() / sizeof(Vector4f))
        return false;
    m_Positions.resize_uninitialized(count);
    // After a short read the array still has entries that were never filled, so the caller must
    // discard it, as ReadPositions does.
    return stream.Read(m_Positions.data(), sizeof(Vector4f), count) == count;
}

void ProbeSetData::Release()
{
    ReleaseGIObject(core);
    ProbeSetPositions::Destroy(positions);
    positions = nullptr;
}
