#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/Vector3f.h"

class Object;
namespace physx
{
class PxHeightField;
}

/// One who builds on the physics' picture of a height map: a TerrainCollider.
class HeightmapUser
{
public:
    virtual void HeightFieldReplaced(bool isGone) = 0; ///< by another one, or by none; the user has left the list
    virtual void HeightFieldChanged() = 0;             ///< inside

protected:
    ~HeightmapUser() = default;

    ListNode<HeightmapUser> m_HeightmapNode{this};

private:
    friend class Heightmap;
};

/// The ground of a terrain: a square grid of heights, some of whose cells may be holes. The physics gets a height field
/// of it when the first collider asks.
///
/// Provisional: nothing changes or draws it yet; patches and textures are missing.
class Heightmap
{
public:
    static constexpr int32_t kMaxHeight = 32766; ///< stored; as high as the scale says

    explicit Heightmap(const Object& owner) : m_Owner(owner) {}
    Heightmap(const Heightmap&) = delete;
    ~Heightmap();

    static const char* GetTypeString() { return "Heightmap"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t GetResolution() const { return m_Resolution; } ///< samples along each side
    /// The way from sample to sample, and how high the highest one may be.
    const Vector3f& GetScale() const { return m_Scale; }
    Vector3f GetSize() const;
    bool HasHoles() const { return !m_Holes.empty(); }

    /// Made when it is asked for. Null without physics, and when the stored data makes no ground.
    physx::PxHeightField* GetPhysicsHeightField();
    /// Another one, whose holes are closed. The caller releases it.
    physx::PxHeightField* CreateHeightFieldWithoutHoles() const { return CreateHeightField(false); }
    /// The data is new, or about to go.
    void ReplacePhysicsHeightField(bool isGone);

    void AddUser(HeightmapUser& user) { m_Users.PushBack(user.m_HeightmapNode); }

private:
    bool IsHole(int32_t x, int32_t z) const;
    physx::PxHeightField* CreateHeightField(bool withHoles) const;

    const Object& m_Owner;

    // Stored. Rows run along x.
    dynamic_array<int16_t> m_Heights;
    dynamic_array<uint8_t> m_Holes; // a cell each, 0 for a hole; or none at all
    dynamic_array<uint8_t> m_HolesLOD;
    bool m_EnableHolesTextureCompression = true;
    dynamic_array<float> m_PrecomputedError;
    dynamic_array<float> m_MinMaxPatchHeights;
    int32_t m_Resolution = 0;
    int32_t m_Levels = 0;
    Vector3f m_Scale = Vector3f::kOne;

    IntrusiveList<HeightmapUser> m_Users;
    physx::PxHeightField* m_PhysicsHeightField = nullptr;
};
