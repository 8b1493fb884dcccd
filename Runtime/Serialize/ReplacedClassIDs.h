#pragma once

#include "Runtime/BaseClasses/NativeTypeRecord.h"

#include <span>

/// Carried by classes that read what other classes, gone since, have stored: names their class IDs.
struct ReplacedClassIDs
{
    std::span<const int32_t> persistentTypeIDs;

    static const NativeTypeRecord& GetKind();

    /// The class that now reads objects of this class ID; null when none took over.
    static const NativeTypeRecord* FindReplacement(int32_t persistentTypeID);
};
