#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Math/AABB.h"

/// Hears when the mesh that it draws goes away.
class MeshUser
{
public:
    virtual void OnMeshDestroyed() = 0;

protected:
    ~MeshUser() = default;

private:
    friend class Mesh;
    ListNode<MeshUser> m_MeshNode{this};
};

/// Triangles, lines or points as an asset.
// Provisional: has no stored data, and is not registered: references to such an object lead nowhere.
class Mesh : public NamedObject
{
    DECLARE_NATIVE_CLASS(Mesh, NamedObject, 43)

public:
    using NamedObject::NamedObject;

    void MainThreadCleanup() override;

    /// Until the user dies.
    void AddUser(MeshUser& user) { m_Users.PushBack(user.m_MeshNode); }

    const AABB& GetLocalBounds() const { return m_LocalBounds; }
    /// Brings the device's buffers up to date.
    void CreateMesh() {}
    /// Without geometry there is nothing to draw.
    const DrawMeshData& GetDrawData() const { return m_DrawData; }

protected:
    AABB m_LocalBounds = AABB::kZero;
    DrawMeshData m_DrawData;

private:
    IntrusiveList<MeshUser> m_Users;
};
