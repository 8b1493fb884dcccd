#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Files/AsyncUploadHandle.h"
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

    /// What is kept for meshes to come.
    static void ReleaseCachedData() {}

    /// Until the user dies.
    void AddUser(MeshUser& user) { m_Users.PushBack(user.m_MeshNode); }

    /// Of the data that is on its way from the file to the graphics device.
    const AsyncUploadHandle& GetUploadHandle() const { return m_UploadHandle; }

    const AABB& GetLocalBounds() const { return m_LocalBounds; }
    /// Brings the device's buffers up to date.
    void CreateMesh() {}
    /// Without geometry there is nothing to draw.
    const DrawMeshData& GetDrawData() const { return m_DrawData; }

protected:
    AABB m_LocalBounds = AABB::kZero;
    DrawMeshData m_DrawData;
    AsyncUploadHandle m_UploadHandle;

private:
    IntrusiveList<MeshUser> m_Users;
};
