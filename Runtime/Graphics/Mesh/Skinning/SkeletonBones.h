#pragma once

#include "Runtime/Core/DynamicArray.h"

#include <cstdint>

class Component;
class GameObject;
class Matrix4x4f;
class Mesh;
class Object;

/// The bones of a skinned mesh without transforms: they are in the skeleton of the nearest animator above, which finds
/// them by the names that the mesh has for them.
///
///     if (bones.Bind(gameObject, mesh))
///         bones.GetMatrices(worldToRoot, matrices, count);
///
/// Main thread only.
class SkeletonBones
{
public:
    explicit SkeletonBones(MemLabelId label) : m_Nodes(label) {}
    SkeletonBones(const SkeletonBones&) = delete;
    ~SkeletonBones() { Clear(); }

    /// Returns false when there is no such animator, or when it lacks any of the bones. To be asked in each frame: it
    /// looks for the bones only when the animator is another one, or has changed.
    bool Bind(const GameObject& gameObject, const Mesh& mesh);
    void Clear();

    /// Gives the bones' matrices in another space than the world. Returns false when there are fewer.
    bool GetMatrices(const Matrix4x4f& worldToSpace, Matrix4x4f* matrices, uint32_t count) const;

private:
    static void OnAnimatorEvent(void* userData, Object* animator, int32_t event);

    Component* m_Animator = nullptr;
    dynamic_array<uint16_t> m_Nodes; // of the animator's skeleton
};
