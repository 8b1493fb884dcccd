/*
 * Keeps a sprite's triangles in a reference-counted mesh, builds them from rectangles, outlines or
 * stored data, derives texture coordinates from positions and uploads the result. Writers go
 * through UnshareMeshData or CopySharedMeshData, which copy the mesh when somebody else holds it,
 * so that readers keep theirs unchanged. Two dirty flags carry the work forward: new positions set
 * both, RefreshUVs clears the first and UpdateGPUBuffers the second, in this order, since new
 * coordinates need another upload. The free functions at the end lay out channels and compute
 * coordinates for other makers of sprite meshes, too.
 */
#include "Runtime/Sprites/SpriteRenderData.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/Outline/GenerateSpriteOutline.h"
#include "Runtime/Sprites/Sprite.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

namespace
{
constexpr uint32_t kSpriteChannels = 1 << kChannelPosition | 1 << kChannelTexCoord0;
/// Positions, normals and tangents in the first stream, for those who move vertices; all else in the second.
constexpr VertexChannelOrder kSpriteChannelOrder = {0,    1,    2,    0x13, 0x14, 0x15, 0x16,
                                                    0x17, 0x18, 0x19, 0x1A, 0x1B, 0x1C, 0x1D};

// The caller owns the reference that a new mesh starts with. The destructor and each exchange of
// m_MeshData give it back with Release.
SharedMeshData* MakeMeshData()
{
    return NewWithLabel<SharedMeshData>(kMemSprites, kMemSprites);
}
SharedMeshRenderingData* MakeBuffers()
{
    return NewWithLabel<SharedMeshRenderingData>(kMemSprites, kMemSprites);
}

/// A vertex as version 1 of the render data had it.
struct SpriteVertex
{
    Vector3f pos = Vector3f::kZero;
    Vector2f uv = Vector2f::kZero;

    static const char* GetTypeString() { return "SpriteVertex"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(pos, "pos");
        // From version 2 on a vertex has no uv, so it stays zero here. Reading marks the
        // coordinates dirty, and RefreshUVs computes them later.
        if (transfer.IsVersionSmallerOrEqual(1))
            transfer.Transfer(uv, "uv");
    }
};
} // namespace

// --- Storage ---

template <class TransferFunction>
void SpriteRenderData::TransferMesh(TransferFunction& transfer)
{
    // A read overwrites the mesh in place, so it must not be one that a draw or a script still
    // holds.
    SharedMeshData& mesh = CopySharedMeshData(); // clones are written, too
    transfer.Transfer(mesh.subMeshes, "m_SubMeshes", kMetaHidden);
    // Old data is known by its version and by the lack of m_SubMeshes. Only then do vertices and
    // indices come from arrays of their own, to be copied into the channels.
    if (transfer.IsVersionSmallerOrEqual(1) && !transfer.DidReadLastField())
    {
        dynamic_array<SpriteVertex> vertices(kMemTempAlloc);
        dynamic_array<uint16_t> indices(kMemTempAlloc);
        transfer.Transfer(vertices, "vertices");
        transfer.Transfer(indices, "indices");
        if (vertices.empty() || indices.empty())
            return;
        ResizeSpriteVertexData(mesh, uint32_t(vertices.size()));
        const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
        const auto uvs = mesh.vertices.GetChannelData<Vector2f>(kChannelTexCoord0);
        for (size_t i = 0; i < vertices.size(); ++i)
        {
            positions[i] = vertices[i].pos;
            uvs[i] = vertices[i].uv;
        }
        SetIndices(indices.data(), uint32_t(indices.size()));
        return SetSingleSubMesh();
    }
    transfer.Transfer(mesh.indices, "m_IndexBuffer", kMetaHidden);
    transfer.Transfer(mesh.vertices, "m_VertexData", kMetaHidden);
    transfer.Transfer(mesh.bindPoses, "m_Bindpose", kMetaHidden);
    // Up to version 2 the skin was stored apart from the vertices. It is taken over only with one
    // entry for each vertex, as WriteSpriteChannel reads that many and would run past the end of a
    // shorter array.
    if (transfer.IsVersionSmallerOrEqual(2))
    {
        dynamic_array<BoneWeights4> skin(kMemTempAlloc);
        transfer.Transfer(skin, "m_SourceSkin", kMetaHidden);
        if (!skin.empty() && skin.size() == mesh.vertices.GetVertexCount())
            WriteSpriteChannel(mesh, kChannelBlendWeight, skin.data());
    }
}

/// Files may say what they like, but readers of the triangles rely on their being sound, and on where the channels lie.
static bool Normalize(SharedMeshData& mesh)
{
    // These channels get their default formats whatever the stored format is, because code reads
    // them as fixed types, such as Vector3f for positions and Vector2f for texture coordinates.
    constexpr uint32_t kFixedChannels = kSpriteChannels | 1 << kChannelNormal | 1 << kChannelTangent |
                                        1 << kChannelBlendWeight | 1 << kChannelBlendIndices;
    const uint32_t vertexCount = mesh.vertices.GetVertexCount();
    // A mesh without vertices may pass; one with vertices needs memory and positions, from which
    // all else can be made.
    if (!mesh.IsSound() ||
        (vertexCount > 0 && (!mesh.vertices.GetData() || !mesh.vertices.HasChannel(kChannelPosition))))
        return false;
    uint32_t converted = mesh.vertices.GetChannelMask() & kFixedChannels;
    // Channels whose size is no multiple of 4 bytes are converted as well: a size of 6 sets the
    // channel's bit, 8 leaves it clear.
    for (uint32_t i = 0; i < kShaderChannelCount; ++i)
        converted |= uint32_t(mesh.vertices.GetChannel(i).GetSize() % 4 != 0) << i;
    const uint32_t missing = vertexCount > 0 ? kSpriteChannels & ~mesh.vertices.GetChannelMask() : 0;
    ResizeSpriteVertexChannels(mesh, vertexCount, converted | missing);
    // Added channels have no stored values, so they get defaults until RefreshUVs computes the
    // coordinates.
    mesh.vertices.InitChannelsToDefault(0, vertexCount, missing);
    // Each index must name an existing vertex: with 4 vertices 3 passes and 4 fails. No indices at
    // all pass, too.
    return mesh.GetIndices().Visit(
        [&](auto* first, size_t count)
        { return std::all_of(first, first + count, [&](uint32_t index) { return index < vertexCount; }); });
}

// Normalize changes the mesh in place without a copy, so this has to run before anybody takes a
// reference. A mesh that fails is replaced by an empty one.
bool SpriteRenderData::NormalizeStoredMesh()
{
    if (Normalize(*m_MeshData))
        return true;
    std::exchange(m_MeshData, MakeMeshData())->Release();
    return false;
}

template <class TransferFunction>
void SpriteRenderData::Transfer(TransferFunction& transfer)
{
    // TransferMesh tests this number: version 1 has vertices as structs, versions 1 and 2 have the
    // skin in its own array.
    transfer.SetVersion(3);
    transfer.Transfer(texture, "texture");
    transfer.Transfer(alphaTexture, "alphaTexture");
    transfer.Transfer(secondaryTextures, "secondaryTextures");
    // Remapping is about references to other objects, and nothing below holds one. Leaving here
    // also saves CopySharedMeshData from copying a shared mesh for nothing.
    if constexpr (TransferFunction::kIsRemapping)
        return;
    TransferMesh(transfer);
    transfer.Transfer(textureRect, "textureRect");
    transfer.Transfer(textureRectOffset, "textureRectOffset");
    transfer.Transfer(atlasRectOffset, "atlasRectOffset");
    transfer.Transfer(settingsRaw, "settingsRaw");
    transfer.Transfer(uvTransform, "uvTransform");
    transfer.Transfer(downscaleMultiplier, "downscaleMultiplier");
    // Neither the coordinates made before nor the buffers on the device fit what has just been
    // read.
    if constexpr (TransferFunction::kIsReading)
        SetDirty();
}
// The template's body is visible only here, so each kind of transfer that other code uses needs an
// instance in this list.
template void SpriteRenderData::Transfer(StreamedBinaryWrite&);
template void SpriteRenderData::Transfer(StreamedBinaryRead&);
template void SpriteRenderData::Transfer(PPtrRemapTransfer&);
template void SpriteRenderData::Transfer(TypeTreeGenerator&);
template void SpriteRenderData::Transfer(SafeBinaryRead&);

// --- The triangles ---

SpriteRenderData::SpriteRenderData() : m_MeshData(MakeMeshData()), m_Buffers(MakeBuffers()) {}

SpriteRenderData::~SpriteRenderData()
{
    m_Buffers->Release();
    m_MeshData->Release();
}

// The added reference makes the mesh count as shared: the next write through CopySharedMeshData
// goes into a copy, and the caller's mesh stays as it is.
SharedMeshData* SpriteRenderData::AcquireSharedMeshData() const
{
    m_MeshData->AddRef();
    return m_MeshData;
}

// The list holds a reference to each mesh lent, so its address stays valid after m_MeshData has
// moved on to a copy. Only the last entry can be the current mesh, so lending it twice adds
// nothing.
const SharedMeshData& SpriteRenderData::LendMeshData()
{
    if (m_LentMeshData.empty() || m_LentMeshData.back().Get() != m_MeshData)
        m_LentMeshData.emplace_back(m_MeshData);
    return *m_MeshData;
}

// The lent references go first, as they would make the mesh count as shared and force a copy.
// Addresses lent before must not be used after this.
SharedMeshData& SpriteRenderData::UnshareMeshData()
{
    m_LentMeshData.clear();
    return CopySharedMeshData();
}

// The mesh may be another one afterwards, so references obtained earlier from GetMeshData have to
// be fetched again.
SharedMeshData& SpriteRenderData::CopySharedMeshData()
{
    // The copy is made before exchange stores the new pointer, so it is still made of the old
    // mesh.
    if (!m_MeshData->IsOnlyReference())
        std::exchange(m_MeshData, NewWithLabel<SharedMeshData>(kMemSprites, *m_MeshData, kMemSprites))->Release();
    return *m_MeshData;
}

bool SpriteRenderData::HasCompleteMesh() const
{
    return m_MeshData->subMeshes.size() == 1 && !m_MeshData->indices.empty() &&
           m_MeshData->vertices.GetVertexCount() > 0;
}

// Takes its counts from the mesh as it is now, so vertices and indices have to be in place before.
void SpriteRenderData::SetSingleSubMesh()
{
    SharedMeshData& mesh = UnshareMeshData();
    mesh.subMeshes.clear();
    SubMesh& subMesh = mesh.subMeshes.emplace_back();
    // The size of `indices` would be wrong here, as it is in bytes: 6 indices take 12.
    subMesh.indexCount = uint32_t(mesh.GetIndexCount());
    subMesh.vertexCount = mesh.vertices.GetVertexCount();
}

void SpriteRenderData::GenerateFullRectMesh(const Rectf& rect, const Vector2f& offset, float pixelsToUnits)
{
    // This undoes the positions below: position times scale plus shift gives a pixel of the
    // texture. For a rectangle at x 10 with width 100, offset 5 and 100 pixels per unit, the shift
    // is 10 + 50 + 5 = 65. The left corner is at (-50 - 5) / 100 = -0.55, and -0.55 * 100 + 65
    // gives 10 again.
    uvTransform = Vector4f(pixelsToUnits, rect.x + rect.width * 0.5F + offset.x, pixelsToUnits,
                           rect.y + rect.height * 0.5F + offset.y);
    SharedMeshData& mesh = UnshareMeshData();
    ResizeSpriteVertexData(mesh, 4);
    mesh.vertices.InitChannelsToDefault(0, 4, kSpriteChannels);
    const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
    // Bit 0 of the number means right and bit 1 bottom: 0 is top left, 1 top right, 2 bottom left,
    // 3 bottom right. The indices below rely on this; both triangles share the edge from 1 to 2
    // and run clockwise.
    for (uint32_t i = 0; i < 4; ++i)
    {
        const Vector2f corner(i & 1 ? rect.width / 2 : -rect.width / 2, i & 2 ? -rect.height / 2 : rect.height / 2);
        positions[i] = Vector3f((corner.x - offset.x) / pixelsToUnits, (corner.y - offset.y) / pixelsToUnits, 0);
    }
    constexpr uint16_t kIndices[] = {0, 1, 2, 2, 1, 3};
    SetIndices(kIndices, std::size(kIndices));
    SetSingleSubMesh();
    SetDirty();
}

Rectf SpriteRenderData::GenerateTightMesh(const Rectf& rect, const Vector2f& offset, float pixelsToUnits,
                                          const TightMeshOptions& options)
{
    const SpriteOutlineMesh outline =
        GenerateSpriteMesh({texture, rect, offset, options.outline},
                           {.extrude = options.extrude, .detail = options.detail}, !options.isPolygon);
    // Without triangles from the outline the whole rectangle is drawn, but the caller still gets
    // the outline's bounds.
    if (outline.indices.empty())
    {
        GenerateFullRectMesh(rect, offset, pixelsToUnits);
        return outline.bounds;
    }
    // The vertices are already relative to the outline's origin, so there is no pivot to subtract.
    SetVertices(outline.vertices.data(), uint32_t(outline.vertices.size()), Vector2f::kZero, pixelsToUnits);
    SetIndices(outline.indices.data(), uint32_t(outline.indices.size()));
    SetSingleSubMesh();
    // SetVertices leaves uvTransform alone, so the origin has to go in here. A vertex at 20 with
    // origin 64 and 100 pixels per unit has position 0.2, and 0.2 * 100 + 64 leads to pixel 84.
    uvTransform = Vector4f(pixelsToUnits, outline.origin.x, pixelsToUnits, outline.origin.y);
    return outline.bounds;
}

// With 100 pixels per unit and the pivot at 50, a vertex at 150 gets position 1. pixelsToUnits
// must not be 0. Callers that move the origin have to set uvTransform themselves.
void SpriteRenderData::SetVertices(const Vector2f* vertices, uint32_t count, const Vector2f& pivot, float pixelsToUnits)
{
    SharedMeshData& mesh = UnshareMeshData();
    ResizeSpriteVertexData(mesh, count);
    const float unitsPerPixel = 1 / pixelsToUnits;
    const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
    for (uint32_t i = 0; i < count; ++i)
        positions[i] =
            Vector3f((vertices[i].x - pivot.x) * unitsPerPixel, (vertices[i].y - pivot.y) * unitsPerPixel, 0);
    // Keeps the count right when the vertices of a finished mesh change. Without a part yet,
    // SetSingleSubMesh sets it later.
    if (!mesh.subMeshes.empty())
        mesh.subMeshes[0].vertexCount = count;
    SetDirty();
}

void SpriteRenderData::SetIndices(const uint16_t* indices, uint32_t count)
{
    SharedMeshData& mesh = UnshareMeshData();
    ResizeSpriteIndexBuffer(mesh, count);
    std::copy_n(indices, count, reinterpret_cast<uint16_t*>(mesh.indices.data()));
    if (!mesh.subMeshes.empty())
        mesh.subMeshes[0].indexCount = count;
    // Texture coordinates depend on positions alone, so new indices need only an upload.
    m_IsUploadDirty = true;
}

/// Moves all sides of the area that the texture coordinates cover inwards.
static void DrawTogether(StrideIterator<Vector2f> uvs, uint32_t count, const Vector2f& inset)
{
    Vector2f min = Vector2f::kInfinity, max = -Vector2f::kInfinity;
    for (uint32_t i = 0; i < count; ++i)
    {
        min = Min(min, uvs[i]);
        max = Max(max, uvs[i]);
    }
    const Vector2f size = max - min;
    // The shift fades from one inset at one side to minus one at the other. With coordinates from
    // 0.25 to 0.75 and an inset of 0.01, 0.25 becomes 0.26, 0.75 becomes 0.74 and 0.5 stays. An
    // axis no longer than two insets is left alone: its sides would meet, and a size of 0 can't be
    // divided by.
    for (int axis = 0; axis < 2; ++axis)
        for (uint32_t i = 0; i < count && size[axis] > 2 * inset[axis]; ++i)
            uvs[i][axis] += inset[axis] * (1 - 2 * (uvs[i][axis] - min[axis]) / size[axis]);
}

void SpriteRenderData::RefreshUVs(bool force, const Vector2f& pivot, const Rectf& spriteRect)
{
    // Without a texture the flag stays set, so the coordinates are made by a later call that finds
    // one.
    const Texture2D* found = m_AreUVsDirty || force ? static_cast<Texture2D*>(texture) : nullptr;
    if (!found)
        return;
    m_AreUVsDirty = false;
    // Coordinates that a script has set stay, but they count as refreshed; otherwise IsUpToDate
    // could not become true.
    if (HasOwnUVs() && !force)
        return;
    SetSetting(kOwnUVs, false);
    // UnshareMeshData would drop the lent meshes here, and with them the addresses that scripts
    // hold.
    VertexData& vertices = CopySharedMeshData().vertices;
    const auto uvs = vertices.GetChannelData<Vector2f>(kChannelTexCoord0);
    // When the rotation is refused, the old coordinates stay and must not be drawn together again,
    // as each pass would shrink them further.
    if (uvs &&
        GenerateSpriteUVs({*found, *this, pivot, spriteRect}, vertices.GetChannelData<const Vector3f>(kChannelPosition),
                          uvs, vertices.GetVertexCount()))
        DrawTogether(uvs, vertices.GetVertexCount(), GetUVInset(*found));
    m_IsUploadDirty = true;
}

// --- On the device ---

void SpriteRenderData::UpdateGPUBuffers()
{
    // Without a device the flag stays set, so the upload is tried again by a later call.
    GfxDevice* device = m_IsUploadDirty ? GetUncheckedGfxDevice() : nullptr;
    if (!device)
        return;
    std::exchange(m_Buffers, MakeBuffers())->Release(); // draws may still need the old ones
    m_MeshData->AddRef();                               // until the device has read it
    const VertexData& vertices = m_MeshData->vertices;
    for (uint32_t i = 0; i < SharedMeshRenderingData::kMaxStreams; ++i)
    {
        const StreamInfo& stream = vertices.GetStream(i);
        // The first stream without channels ends the loop, and a mesh without vertices uploads no
        // stream.
        if (vertices.GetVertexCount() == 0 || stream.channelMask == 0)
            break;
        MeshBufferSource source;
        source.desc = {size_t(stream.stride) * vertices.GetVertexCount(), stream.stride, kGfxBufferVertex};
        source.data = vertices.GetData() + stream.offset;
        source.flags = kUploadTakeOverData;
        m_Buffers->UpdateVertexBuffer(*device, i, source, "Sprite-Mesh-VB");
    }
    m_VertexFormat = GetMeshVertexFormatManager().GetVertexFormat(vertices.GetChannels());
    if (!m_MeshData->indices.empty())
    {
        MeshBufferSource source;
        source.desc = {m_MeshData->indices.size(), sizeof(uint16_t), kGfxBufferIndex};
        source.data = m_MeshData->indices.data();
        source.flags = kUploadTakeOverData;
        m_Buffers->UpdateIndexBuffer(*device, source, "Sprite-Mesh-IB");
    }
    // Drops the reference taken above, but through the device, as the uploads may still be reading
    // the mesh's memory.
    device->ReleaseSharedMeshData(m_MeshData);
    m_IsUploadDirty = false;
}

// Empty buffers take the place of the old ones, so m_Buffers is not null. IsDrawnWith is false
// from now on for draws that use the old ones.
void SpriteRenderData::ReleaseGPUBuffers()
{
    std::exchange(m_Buffers, MakeBuffers())->Release();
    SetDirty();
}

void SpriteRenderData::TellWhetherIncomplete() const
{
    // The exchange lets a single thread through when several draw at once. The message can come
    // again only after SetDirty has reset the flag.
    if ((m_MeshData->subMeshes.size() != 1 || m_MeshData->indices.empty()) &&
        !std::atomic_ref(m_HasToldOfMesh).exchange(true))
        LogWarning("Incomplete mesh data in Sprite. Please reimport or recreate the Sprite.");
}

// Buffers and format are those of the last UpdateGPUBuffers, so that has to run first after a
// change. Before the first upload the format is null.
DrawMeshData SpriteRenderData::GetDrawData() const
{
    MeshDrawBufferList buffers;
    CopyVertexBufferList(*m_Buffers, buffers);
    DrawMeshData data;
    data.geometry = m_MeshData;
    data.renderingData = m_Buffers;
    data.format = m_VertexFormat;
    data.indexBuffer = buffers.indexBuffer;
    data.streamCount = uint16_t(buffers.streamCount);
    std::copy_n(buffers.streams, buffers.streamCount, data.streams);
    return data;
}

// --- For everyone who makes triangles of sprites ---

bool GenerateSpriteUVs(const SpriteUVSource& source, StrideIterator<const Vector3f> positions,
                       StrideIterator<Vector2f> uvs, size_t count)
{
    const SpriteAtlasData& data = source.data;
    const uint32_t rotation = data.GetPackingRotation();
    // Rotations up to this one are done by mirroring one or both axes; greater values can't be.
    if (rotation > kSpriteRotated180)
        return false;
    const Vector2f textureSize(float(source.texture.GetDataWidth()), float(source.texture.GetDataHeight()));
    const Vector4f& transform = data.uvTransform;
    // The shift is the pivot's pixel. Going back by the pivot's share of the rectangle and adding
    // the trimmed margin gives the corner of the packed picture: 60 - 100 * 0.5 + 4 = 14.
    const Vector2f corner(transform.y - source.rect.width * source.pivot.x + data.textureRectOffset.x,
                          transform.w - source.rect.height * source.pivot.y + data.textureRectOffset.y);
    // Swaps the two ends of the picture. With first 10, length 20 and size 100, 0.1 becomes 0.3,
    // 0.3 becomes 0.1 and 0.15 becomes 0.25.
    const auto mirror = [](float coordinate, float first, float length, float size)
    { return ((first + length) / size - coordinate) + first / size; };
    for (size_t i = 0; i < count; ++i)
    {
        const Vector3f& position = positions[i];
        Vector2f uv((position.x * transform.x + transform.y) / textureSize.x,
                    (position.y * transform.z + transform.w) / textureSize.y);
        if (rotation & kSpriteFlippedHorizontally)
            uv.x = mirror(uv.x, corner.x, data.textureRect.width, textureSize.x);
        if (rotation & kSpriteFlippedVertically)
            uv.y = mirror(uv.y, corner.y, data.textureRect.height, textureSize.y);
        uvs[i] = uv * data.downscaleMultiplier;
    }
    return true;
}

Vector2f GetUVInset(const Texture& texture)
{
    // Eight texels times 1/512 make 1/64 of a texel. With a texel size of 1/1024 the inset is
    // 1/65536.
    constexpr float kTexels = 1.0F / 64; // devices place edges to 1/512 of a pixel, which may hold eight texels
    return Vector2f(texture.GetTexelSizeX(), texture.GetTexelSizeY()) * kTexels;
}

ColorRGBA32 ToActiveColorSpaceRGBA32(const ColorRGBAf& color)
{
    // The conversion works on floats, before the rounding to 8 bits, which would cost dark shades
    // their precision.
    return ColorRGBA32(GetActiveColorSpace() == kLinearColorSpace ? GammaToLinearSpace(color) : color);
}

void ResizeSpriteVertexData(SharedMeshData& mesh, uint32_t vertexCount)
{
    // The third argument names the channels to drop, which are those that the mesh has besides the
    // two of sprites.
    mesh.vertices.Resize(vertexCount, kSpriteChannels, mesh.vertices.GetChannelMask() & ~kSpriteChannels,
                         kSpriteChannelOrder, kDefaultVertexChannelFormats);
}

// Normalize also uses this to convert channels that are there in another format.
void ResizeSpriteVertexChannels(SharedMeshData& mesh, uint32_t vertexCount, uint32_t channels)
{
    mesh.vertices.Resize(vertexCount, channels, 0, kSpriteChannelOrder, kDefaultVertexChannelFormats);
}

bool WriteSpriteChannel(SharedMeshData& mesh, int32_t channel, const void* elements)
{
    // The cast turns negative channels into large numbers, so that one comparison refuses both
    // kinds: -1 becomes 4294967295.
    if (uint32_t(channel) >= kShaderChannelCount)
        return false;
    constexpr uint32_t kSkinChannels = 1 << kChannelBlendWeight | 1 << kChannelBlendIndices;
    const bool isSkin = kSkinChannels >> channel & 1;
    const uint32_t count = mesh.vertices.GetVertexCount();
    ResizeSpriteVertexChannels(mesh, count, isSkin ? kSkinChannels : 1U << channel);
    // Bone indices have no packed form of their own here; they are written together with the
    // weights.
    if (channel == kChannelBlendIndices)
        return false;
    // A BoneWeights4 fills both skin channels with one copy, so the indices must lie right behind
    // the weights in the vertex.
    const size_t size = isSkin ? sizeof(BoneWeights4) : mesh.vertices.GetChannel(uint32_t(channel)).GetSize();
    const auto values = mesh.vertices.GetChannelData<uint8_t>(uint32_t(channel));
    // The source is packed while the vertices are a stride apart: with a size of 12, element 2
    // comes from byte 24.
    for (uint32_t i = 0; i < count; ++i)
        memcpy(&values[i], static_cast<const uint8_t*>(elements) + i * size, size);
    return true;
}

void ResizeSpriteIndexBuffer(SharedMeshData& mesh, uint32_t indexCount)
{
    mesh.indices.resize(size_t(indexCount) * sizeof(uint16_t));
}

void InvalidateAllSprites()
{
    for (Sprite* sprite : FindAllObjects<Sprite>())
        sprite->SetRenderDataDirty();
}
