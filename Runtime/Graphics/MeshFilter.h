#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Component.h"

class Mesh;
class MeshRenderer;

/// Sent to the game object when its mesh is another one.
inline MessageIdentifier kOnMeshFilterChanged("OnMeshFilterChanged");

/// Says which mesh the game object shows. The MeshRenderer beside it, whichever of the two comes first, draws that.
///
///     filter.SetSharedMesh(mesh);                  // others may show the same
///     filter.GetInstantiatedMesh()->Clear(false);  // its own copy: the others don't change
class MeshFilter : public Component
{
    DECLARE_NATIVE_CLASS(MeshFilter, Component, 33)
    DECLARE_OBJECT_TRANSFER()

public:
    using Component::Component;

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void WillDestroyComponent() override;

    void SetSharedMesh(PPtr<Mesh> mesh);
    PPtr<Mesh> GetSharedMesh() const { return m_Mesh; }
    /// A copy of the mesh for this filter alone, made at the first call.
    Mesh* GetInstantiatedMesh();

    static void InitializeClass();

private:
    static void RegisterAnimationBinding();
    void OnDidAddComponent() { UpdateRenderer(m_Mesh); }
    MeshRenderer* FindRenderer() const;
    void UpdateRenderer(PPtr<Mesh> mesh);

    PPtr<Mesh> m_Mesh;
};
