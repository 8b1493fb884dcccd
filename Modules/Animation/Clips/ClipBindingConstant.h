#pragma once

#include "Modules/Animation/Clips/CurveRecords.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

template <>
struct SerializeTraits<GenericBinding>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences = true;
    static const char* GetTypeString() { return "GenericBinding"; }

    template <class TransferFunction>
    static void Transfer(GenericBinding& binding, TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(binding.path, "path");
        transfer.Transfer(binding.attribute, "attribute");
        PPtr<Object> script(binding.script);
        transfer.Transfer(script, "script");
        binding.script = script.GetInstanceID();
        transfer.Transfer(binding.typeID, "typeID");
        if (transfer.IsVersionSmallerOrEqual(1))
        {
            CurveClass type;
            transfer.Transfer(type, "classID");
            binding.typeID = type.type ? type.type->persistentTypeID : -1;
        }
        transfer.Transfer(binding.customType, "customType");
        transfer.Transfer(binding.isPPtrCurve, "isPPtrCurve");
        transfer.Transfer(binding.isIntCurve, "isIntCurve");
        transfer.Transfer(binding.isSerializeReferenceCurve, "isSerializeReferenceCurve");
        transfer.Align();
    }
};

/// Tells what the curves of a clip drive when an animator plays it.
struct AnimationClipBindingConstant
{
    static const char* GetTypeString() { return "AnimationClipBindingConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(genericBindings, "genericBindings");
        transfer.Transfer(pptrCurveMapping, "pptrCurveMapping");
    }

    void Clear()
    {
        genericBindings.clear_dealloc();
        pptrCurveMapping.clear_dealloc();
    }

    /// The properties that the curves drive, in the order of the curves. A position has three curves, a rotation three
    /// or four.
    dynamic_array<GenericBinding> genericBindings;
    dynamic_array<PPtr<Object>> pptrCurveMapping; ///< the values of curves of references are places in here
};
