#pragma once

#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Vector2f.h"

class Renderer;
class ShapeModule;
struct ParticleSystemRuntimeState;
struct SkinMeshInfo;

/// The mesh or the sprite on which new particles start. A table of its triangles, or of its lines, tells how large each
/// is, so that the particles lie evenly.
class ShapeSource
{
public:
    ShapeSource() = default;
    ShapeSource(const ShapeSource&) = delete;
    ~ShapeSource() { Release(); }

    /// Finds the mesh or the sprite of the module, in its present state. Main thread. The ID is the system's.
    void Acquire(ShapeModule& module, const ParticleSystemRuntimeState& state, int32_t systemID);
    void Release();

    // These are called in the system's job.

    /// Moves the vertices as bones and blend shapes want them. Call it before all others.
    void Deform();
    bool IsEmpty() const { return m_Primitives.empty(); }
    uint32_t GetVertexCount() const { return uint32_t(m_Positions.size()); }
    uint32_t GetPrimitiveCount() const { return uint32_t(m_Primitives.size()); }
    uint32_t GetCornerCount() const { return m_CornerCount; }

    /// A place on the mesh or the sprite.
    struct Point
    {
        Vector3f position;
        Vector3f normal;
        Vector2f uv;
        ColorRGBA32 color;
    };
    Point GetVertex(uint32_t index) const;
    /// A corner of a primitive. It has the colour of its material if it has none of its own.
    Point GetCorner(uint32_t primitive, uint32_t corner) const;
    /// A point of a primitive: a mixture of its corners.
    Point GetPoint(uint32_t primitive, const Vector3f& weights) const;
    /// Finds the primitive that lies at a fraction of all of them, from 0 to 1. `rest` is the fraction within the
    /// primitive.
    uint32_t Find(float fraction, float& rest) const;

private:
    struct EmissionPrimitive
    {
        uint32_t corners[3]; ///< lines repeat the second one
        uint32_t tint;
        float end; ///< the size of all up to this one
        float size;
    };

    const SharedMeshData* FindGeometry(ShapeModule& module, const Renderer*& renderer, int32_t& ownerID);
    bool BuildEmissionTables(const ShapeModule& module);
    bool AddPrimitives(const SubMesh& subMesh, uint32_t index, uint32_t tint);
    void AddPrimitive(uint32_t a, uint32_t b, uint32_t c, uint32_t tint);
    void UpdateTints(const ShapeModule& module, const Renderer* renderer);

    SharedObjectRef<const SharedMeshData> m_Geometry; // never changed: edits make a new one
    int32_t m_SubMesh = -1;                           // the sub-mesh that the table is about; -1: all
    int32_t m_UVChannel = -1;
    dynamic_array<Vector3f> m_Positions{kMemParticles};
    dynamic_array<Vector3f> m_Normals{kMemParticles};
    dynamic_array<Vector2f> m_UVs{kMemParticles};
    dynamic_array<ColorRGBA32> m_Colors{kMemParticles}; ///< empty without any
    dynamic_array<EmissionPrimitive> m_Primitives{kMemParticles};
    dynamic_array<ColorRGBA32> m_Tints{kMemParticles}; ///< of the sub-meshes
    uint32_t m_CornerCount = 0;
    bool m_UsesColors = false;
    bool m_IsDeformed = false; ///< the vertices are no longer where the geometry has them
    SkinMeshInfo* m_Skin = nullptr;
};
