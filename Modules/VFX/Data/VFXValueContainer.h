#pragma once

#include "Modules/VFX/Data/VFXValueType.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

#include <cstring>

/// The type of the values that scripts and files know as T. It is kVFXValueNone for objects, which have many types.
template <class T>
constexpr VFXValueType kVFXValueTypeOf = kVFXValueNone;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<bool> = kVFXValueBoolean;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<int32_t> = kVFXValueInt32;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<uint32_t> = kVFXValueUint32;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<float> = kVFXValueFloat;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<Vector2f> = kVFXValueFloat2;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<Vector3f> = kVFXValueFloat3;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<Vector4f> = kVFXValueFloat4;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<Matrix4x4f> = kVFXValueMatrix4x4;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<AnimationCurve> = kVFXValueCurve;
template <>
inline constexpr VFXValueType kVFXValueTypeOf<Gradient> = kVFXValueColorGradient;

/// The place of a skinned mesh renderer's root bone in this frame and in the last one.
struct VFXSkinnedMeshCache
{
    Matrix4x4f matrices[2][2];                                    ///< by space, then by the lowest bit of the frame
    uint32_t frames[2][2] = {{kVFXNoIndex, 0}, {kVFXNoIndex, 0}}; ///< of each matrix: at first none
};

/// The values of all expressions of one effect. Each lies in some words, from its value index on: numbers themselves,
/// of everything else the place in a list beside them.
///
///     values.Set(index, Vector4f(1, 0, 0, 1));
///     values.SetObject(otherIndex, texture->GetInstanceID());
///
/// An index that a script brought, or a stored value, is tested first: see HasWords. The effect's update uses the
/// values; everybody else may do so on the main thread, while no update runs.
class VFXValueContainer
{
public:
    struct ObjectEntry
    {
        Object* object = nullptr; ///< as ResolveObjects or a setter has found it
        int32_t instanceID = 0;
    };

    /// A buffer that a script has set. The effect keeps it, but the script may have destroyed it: then it has no ID.
    struct GraphicsBufferEntry
    {
        GfxBufferID GetBufferID() const { return buffer ? buffer->GetBufferID() : kNoGfxBufferID; }
        uint32_t GetCount() const { return buffer ? uint32_t(buffer->GetCount()) : 0; }
        uint32_t GetStride() const { return buffer ? uint32_t(buffer->GetStride()) : 0; }

        SharedObjectRef<GraphicsBuffer> buffer;
    };

    /// The kinds of graphics buffers. The third word of a buffer's value is one of these.
    enum GraphicsBufferKind : uint32_t
    {
        kHeldBuffer = 1,  ///< the first word is the place of its entry
        kMeshIndices,     ///< the first word is the instance ID of a mesh
        kSkinnedVertices, ///< of a skinned mesh renderer
        kPreviousSkinnedVertices,
        kFirstMeshVertexStream, ///< of a mesh. The other streams follow.
    };

    explicit VFXValueContainer(MemLabelId label = kMemVFX);

    void Clear();
    void ResizeWords(uint32_t count, uint32_t fill) { m_Words.resize(count, fill); }
    bool HasWords(uint32_t index, uint32_t count) const
    {
        return index < m_Words.size() && count <= m_Words.size() - index;
    }

    // --- Numbers, vectors, matrices, and booleans: these are a word, of which the first byte counts. ---

    uint32_t* GetWords(uint32_t index) { return &m_Words[index]; }
    const uint32_t* GetWords(uint32_t index) const { return &m_Words[index]; }
    template <class T>
    T Get(uint32_t index) const
    {
        if constexpr (std::is_same_v<T, bool>)
            return (m_Words[index] & 0xFF) != 0;
        else
        {
            T value;
            std::memcpy(static_cast<void*>(&value), &m_Words[index], sizeof(T));
            return value;
        }
    }
    template <class T>
    void Set(uint32_t index, const T& value)
    {
        if constexpr (std::is_same_v<T, bool>)
            m_Words[index] = value;
        else
        {
            static_assert(IsPlainValueType(kVFXValueTypeOf<T>));
            std::memcpy(&m_Words[index], &value, sizeof(T));
        }
    }

    // --- Curves and gradients. A word that has none yet gets a place for one. ---

    static constexpr uint32_t kCurveIndexMask = 0x3FFFFFFF;
    static constexpr uint32_t kHasChanged = 0x40000000; ///< since it was baked

    void Set(uint32_t index, const AnimationCurve& curve);
    void Set(uint32_t index, const Gradient& gradient);
    /// A curve among the values. Null before the first one is set.
    const AnimationCurve* GetAnimationCurve(uint32_t index) const;
    const Gradient* GetGradient(uint32_t index) const;

    // --- Objects ---

    /// Sets an object. If it is a mesh, shaders may then read its vertices.
    void SetObject(uint32_t index, int32_t instanceID);
    void Set(uint32_t index, const PPtr<Object>& object) { SetObject(index, object.GetInstanceID()); }
    void SetObjectEntry(uint32_t index, const ObjectEntry& entry);
    /// The entry of an object. It is empty before the first one is set.
    const ObjectEntry& GetObjectEntry(uint32_t index) const;
    int32_t GetObjectInstanceID(uint32_t index) const { return GetObjectEntry(index).instanceID; }
    /// Finds all objects again, since some may have gone or come since the last frame.
    void ResolveObjects();
    /// The cache for a skinned mesh renderer. Null when too many values have one.
    VFXSkinnedMeshCache* GetSkinnedMeshCache(uint32_t index);

    // --- Graphics buffers ---

    void SetGraphicsBuffer(uint32_t index, GraphicsBuffer* buffer);
    void Set(uint32_t index, const GraphicsBufferEntry& entry) { SetGraphicsBuffer(index, entry.buffer.Get()); }
    /// The entry of a graphics buffer. It is empty for values that hold none, or that stand for the buffer of a mesh.
    const GraphicsBufferEntry& GetGraphicsBuffer(uint32_t index) const;

    /// Copies a value. Both places have values of this type.
    void CopyValue(uint32_t destinationIndex, uint32_t sourceIndex, uint32_t type, const VFXValueContainer& source);

private:
    static constexpr uint32_t kObjectIndexMask = 0x00FFFFFF;
    static constexpr uint32_t kNoCache = 255; // in the top byte of an object's word

    dynamic_array<uint32_t> m_Words;
    dynamic_array<AnimationCurve> m_Curves;
    dynamic_array<Gradient> m_Gradients;
    dynamic_array<ObjectEntry> m_Objects;
    dynamic_array<GraphicsBufferEntry> m_GraphicsBuffers;
    dynamic_array<VFXSkinnedMeshCache> m_Caches;
};
