#pragma once

#include "Runtime/Core/StrideIterator.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Sprites/Polygon2D.h"
#include "Runtime/Sprites/SpriteAtlasData.h"

class Texture;

/// All that it takes to draw a sprite: where it lies in its texture, and its triangles, in memory and on the graphics
/// device. Sprites have one, and so do the renderers that draw them in another size.
///
/// The triangles are shared with those who draw them; a change goes into a copy. They have positions and texture
/// coordinates, and 16-bit indices. Texture coordinates are made of the positions when somebody needs them, then the
/// device gets all:
///
///     data.GenerateFullRectMesh(rect, offset, 100);
///     data.RefreshUVs(false, pivot, rect);
///     data.UpdateGPUBuffers();
///
/// Main thread only; others may read the triangles as long as they have a reference.
class SpriteRenderData : public SpriteAtlasData
{
public:
    SpriteRenderData();
    SpriteRenderData(const SpriteRenderData&) = delete;
    ~SpriteRenderData();

    const SharedMeshData& GetMeshData() const { return *m_MeshData; }
    /// The caller drops the reference.
    SharedMeshData* AcquireSharedMeshData() const;
    /// Call it before writing.
    SharedMeshData& UnshareMeshData();
    /// For scripts that keep an address in the mesh: it stays until somebody writes, even if the texture coordinates
    /// are made again.
    const SharedMeshData& LendMeshData();
    /// Whether there is exactly one part, and what it takes to draw it.
    bool HasCompleteMesh() const;

    /// Makes two triangles. Lengths are in pixels; `offset` leads from the rectangle's centre to the pivot.
    void GenerateFullRectMesh(const Rectf& rect, const Vector2f& offset, float pixelsToUnits);

    /// How closely a mesh follows what the pixels show.
    struct TightMeshOptions
    {
        uint32_t extrude = 0; ///< pixels around it
        bool isPolygon = false;
        const PathList2D* outline = nullptr; ///< instead of the pixels, if there are paths in it
        float detail = -1;                   ///< from 0 to 1; below 0 it is found out
    };
    /// Returns the covered pixels, from the rectangle's corner on.
    Rectf GenerateTightMesh(const Rectf& rect, const Vector2f& offset, float pixelsToUnits,
                            const TightMeshOptions& options);

    /// Positions are in pixels; the origin is where the pivot is.
    void SetVertices(const Vector2f* vertices, uint32_t count, const Vector2f& pivot, float pixelsToUnits);
    void SetIndices(const uint16_t* indices, uint32_t count);
    /// Removes all parts but a new one, which has all vertices and indices.
    void SetSingleSubMesh();

    /// Makes the texture coordinates, if they are out of date. `force` does it in any case, and overwrites those of
    /// scripts. The other arguments are the sprite's.
    void RefreshUVs(bool force, const Vector2f& pivot, const Rectf& spriteRect);
    /// The device gets the triangles, if it has others.
    void UpdateGPUBuffers();
    void ReleaseGPUBuffers();

    void SetDirty()
    {
        m_AreUVsDirty = m_IsUploadDirty = true;
        m_HasToldOfMesh = false;
    }
    void SetUVsRefreshed() { m_AreUVsDirty = false; }
    bool AreUVsDirty() const { return m_AreUVsDirty; }
    bool IsUpToDate() const { return !m_AreUVsDirty && !m_IsUploadDirty; }

    /// Call this when drawing it, on any thread. It is logged once, not with each picture.
    void TellWhetherIncomplete() const;
    /// The mesh as the device has it.
    DrawMeshData GetDrawData() const;
    bool IsDrawnWith(const DrawMeshData& mesh) const
    {
        return mesh.geometry == m_MeshData && mesh.renderingData == m_Buffers;
    }

    static const char* GetTypeString() { return "SpriteRenderData"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);
    /// Call it after reading, before anything else. Returns false when its triangles were damaged: there are none now.
    bool NormalizeStoredMesh();

private:
    template <class TransferFunction>
    void TransferMesh(TransferFunction& transfer);
    /// Does the same as UnshareMeshData, but leaves what scripts have been lent where it is.
    SharedMeshData& CopySharedMeshData();

    SharedMeshData* m_MeshData;
    dynamic_array<SharedObjectRef<const SharedMeshData>> m_LentMeshData{kMemSprites};
    SharedMeshRenderingData* m_Buffers;
    const VertexFormat* m_VertexFormat = nullptr; // of what the device has
    bool m_AreUVsDirty = true;
    bool m_IsUploadDirty = true;
    mutable bool m_HasToldOfMesh = false;
};

// Everyone who makes triangles of sprites may use these, on any thread.

/// The data for finding the pixels below a local position.
struct SpriteUVSource
{
    const Texture& texture;
    const SpriteAtlasData& data;
    Vector2f pivot; ///< the sprite's
    Rectf rect;
};
/// Returns false, and writes nothing, when the sprite was rotated in a way that it doesn't know.
bool GenerateSpriteUVs(const SpriteUVSource& source, StrideIterator<const Vector3f> positions,
                       StrideIterator<Vector2f> uvs, size_t count);

/// How far the texture coordinates that are drawn stay off the edges of their picture: less than anybody sees. If an
/// edge lies in the middle of a pixel, rounding would otherwise show a line of what lies beside the picture.
Vector2f GetUVInset(const Texture& texture);

/// Gives the colour as vertices have it: in the colour space in which the project renders.
ColorRGBA32 ToActiveColorSpaceRGBA32(const ColorRGBAf& color);

/// The vertices have positions and texture coordinates, and nothing else.
void ResizeSpriteVertexData(SharedMeshData& mesh, uint32_t vertexCount);
/// Adds these channels, in their default formats, to those that are there.
void ResizeSpriteVertexChannels(SharedMeshData& mesh, uint32_t vertexCount, uint32_t channels);
/// Writes a channel of all vertices from packed elements, and adds it if it is missing. Blend weights come with the
/// bones, as BoneWeights4. Returns false for channels that can't be written so.
bool WriteSpriteChannel(SharedMeshData& mesh, int32_t channel, const void* elements);
void ResizeSpriteIndexBuffer(SharedMeshData& mesh, uint32_t indexCount);

/// Call it after all textures may have changed: every sprite makes its texture coordinates again. Main thread only.
void InvalidateAllSprites();
