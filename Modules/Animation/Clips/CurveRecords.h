#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/String.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/PackedBitVector.h"

class MonoScript;

/// A native class that a curve names. This build may lack it: its number is kept all the same.
struct CurveClass
{
    static const char* GetTypeString() { return "Type*"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        int32_t id = type ? type->persistentTypeID : -1;
        transfer.TransferBasicData(id);
        if constexpr (TransferFunction::kIsReading)
            type = FindType(id);
    }

    static const NativeTypeRecord* FindType(int32_t persistentTypeID)
    {
        if (persistentTypeID == -1)
            return nullptr;
        const NativeTypeRecord* type = TypeRegistry::FindTypeByPersistentTypeID(persistentTypeID);
        return type ? type : TypeRegistry::GetOrCreateUnregisteredType(persistentTypeID);
    }

    const NativeTypeRecord* type = nullptr;
};

// The curves of a clip, each with the property that it drives. The path leads down from the animated game object.

/// A curve of a transform: its position, its scale, or its rotation as Euler angles in degrees or as a quaternion.
template <class T>
struct TransformCurve
{
    static const char* GetTypeString() { return sizeof(T) == 16 ? "QuaternionCurve" : "Vector3Curve"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(curve, "curve");
        transfer.Transfer(path, "path");
    }

    core::string path;
    AnimationCurveTpl<T> curve;
};
using QuaternionCurve = TransformCurve<Quaternionf>;
using Vector3Curve = TransformCurve<Vector3f>;

enum CurveFlags : int32_t
{
    kCurveIsDiscrete = 0x1 | 0x2, ///< one of them, and also kCurveIsInteger: its values are whole numbers, bit for bit
    kCurveIsInteger = 0x4,
    kPPtrCurve = 0x2,
    kCurveOfVersion1 = 0x10
};

/// A property of a component, a game object or a material.
struct PropertyCurve
{
    template <class TransferFunction>
    void TransferProperty(TransferFunction& transfer)
    {
        transfer.Transfer(attribute, "attribute");
        transfer.Transfer(path, "path");
        transfer.Transfer(classID, "classID");
        transfer.Transfer(script, "script");
        transfer.Transfer(flags, "flags");
    }

    core::string path;
    core::string attribute; ///< the name of the stored field, with dots between fields inside fields
    CurveClass classID;
    PPtr<MonoScript> script; ///< of script components
    int32_t flags = 0;
};

struct FloatCurve : PropertyCurve
{
    static const char* GetTypeString() { return "FloatCurve"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(curve, "curve");
        TransferProperty(transfer);
        if (transfer.IsVersionSmallerOrEqual(1))
            flags |= kCurveOfVersion1;
    }

    AnimationCurve curve;
};

struct PPtrKeyframe
{
    static const char* GetTypeString() { return "PPtrKeyframe"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(time, "time");
        transfer.Transfer(value, "value");
    }

    float time = 0;
    PPtr<Object> value;
};

struct PPtrCurve : PropertyCurve
{
    static const char* GetTypeString() { return "PPtrCurve"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(curve, "curve");
        TransferProperty(transfer);
        if (transfer.IsVersionSmallerOrEqual(1))
            flags |= kPPtrCurve;
    }

    dynamic_array<PPtrKeyframe> curve;
};

/// A rotation curve as compressed clips store it: times to a hundredth of a second, rotations in 32 bits, slopes in 6
/// bits for each number. Weights are lost.
struct CompressedAnimationCurve
{
    static const char* GetTypeString() { return "CompressedAnimationCurve"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Path, "m_Path");
        transfer.Transfer(m_Times, "m_Times");
        transfer.Transfer(m_Values, "m_Values");
        transfer.Transfer(m_Slopes, "m_Slopes");
        transfer.Transfer(m_PreInfinity, "m_PreInfinity");
        transfer.Transfer(m_PostInfinity, "m_PostInfinity");
    }

    void CompressQuaternionCurve(const QuaternionCurve& source);
    /// Unpacks the curve. A damaged record gives one without keys.
    void DecompressQuaternionCurve(QuaternionCurve& target) const;

    core::string m_Path;
    PackedIntVector m_Times;
    PackedQuaternionVector m_Values;
    PackedFloatVector m_Slopes; ///< before each key; then behind each key, unless they are the same
    int32_t m_PreInfinity = 0;
    int32_t m_PostInfinity = 0;
};
