/*
 * Sorts the stored values of an effect into one array for each C++ type that can be stored. A
 * value type's number picks the array: both public `VisitField` methods lead to the one private
 * switch, which hands the array to the caller's function with its real element type. That function
 * must therefore be generic. `Transfer` passes the same arrays under fixed names, so a new kind of
 * value needs a field, a line there and a case in the switch.
 */
#pragma once

#include "Modules/VFX/Data/VFXValueType.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

// Wraps one array, so that its elements lie one level deeper in the stored data, under "m_Array".
template <class Entry>
struct VFXField
{
    static const char* GetTypeString() { return "VFXField"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(entries, "m_Array");
    }

    dynamic_array<Entry> entries;
};

/// Values of a visual effect as files hold them, by their type. `Entry` says what else there is beside a value: see
/// VFXEntryExpressionValue (of an asset) and VFXEntryExposed (of a component).
///
///     sheet.VisitField(type, [&](auto& entries) { ... });
template <template <class> class Entry>
struct VFXPropertySheetSerializedBase
{
    static const char* GetTypeString() { return "VFXPropertySheetSerializedBase"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(floats, "m_Float");
        transfer.Transfer(vectors2, "m_Vector2f");
        transfer.Transfer(vectors3, "m_Vector3f");
        transfer.Transfer(vectors4, "m_Vector4f");
        transfer.Transfer(uints, "m_Uint");
        transfer.Transfer(ints, "m_Int");
        transfer.Transfer(matrices, "m_Matrix4x4f");
        transfer.Transfer(curves, "m_AnimationCurve");
        transfer.Transfer(gradients, "m_Gradient");
        transfer.Transfer(objects, "m_NamedObject");
        transfer.Transfer(bools, "m_Bool");
    }

    // Assigns a new, empty sheet, so a field that is added later is emptied too.
    void Clear() { *this = VFXPropertySheetSerializedBase(); }

    /// Calls `function` with the entries for the values of a type, if it can be stored.
    template <class Function>
    void VisitField(uint32_t type, Function function)
    {
        VisitField(*this, type, function);
    }
    template <class Function>
    void VisitField(uint32_t type, Function function) const
    {
        // `*this` is const here, so `Sheet` becomes a const type and the function gets const
        // arrays.
        VisitField(*this, type, function);
    }

    VFXField<Entry<float>> floats;
    VFXField<Entry<Vector2f>> vectors2;
    VFXField<Entry<Vector3f>> vectors3;
    VFXField<Entry<Vector4f>> vectors4;
    VFXField<Entry<uint32_t>> uints;
    VFXField<Entry<int32_t>> ints;
    VFXField<Entry<Matrix4x4f>> matrices;
    VFXField<Entry<AnimationCurve>> curves;
    VFXField<Entry<Gradient>> gradients;
    VFXField<Entry<PPtr<Object>>> objects; ///< textures, meshes and skinned mesh renderers
    VFXField<Entry<bool>> bools;

private:
    template <class Sheet, class Function>
    static void VisitField(Sheet& sheet, uint32_t type, Function& function)
    {
        // `return function(...)` in a void method compiles only if the function returns nothing,
        // whatever the entries are.
        switch (type)
        {
        case kVFXValueFloat:
            return function(sheet.floats.entries);
        case kVFXValueFloat2:
            return function(sheet.vectors2.entries);
        case kVFXValueFloat3:
            return function(sheet.vectors3.entries);
        case kVFXValueFloat4:
            return function(sheet.vectors4.entries);
        case kVFXValueInt32:
            return function(sheet.ints.entries);
        case kVFXValueUint32:
            return function(sheet.uints.entries);
        case kVFXValueMatrix4x4:
            return function(sheet.matrices.entries);
        case kVFXValueCurve:
            return function(sheet.curves.entries);
        case kVFXValueColorGradient:
            return function(sheet.gradients.entries);
        case kVFXValueBoolean:
            return function(sheet.bools.entries);
        default:
            // Textures, meshes and skinned mesh renderers share one array, which doesn't tell them
            // apart: the caller has to keep the type. For a type without an array, such as
            // kVFXValueGraphicsBuffer, the function isn't called at all.
            if (IsObjectValueType(type))
                function(sheet.objects.entries);
        }
    }
};
