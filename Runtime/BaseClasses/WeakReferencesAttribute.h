#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"

/// Carried by native classes that list assets without keeping them in memory:
///
///     REGISTER_NATIVE_CLASS(PreloadData, "Core", {}, "", {&kWeakReferencesAttribute, 1})
struct WeakReferencesAttribute
{
    static const NativeTypeRecord& GetKind()
    {
        static constinit NativeTypeRecord kind;
        return kind;
    }
};
inline const TypeAttribute kWeakReferencesAttribute = {&WeakReferencesAttribute::GetKind(), nullptr};
