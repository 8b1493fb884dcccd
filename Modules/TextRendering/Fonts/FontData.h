#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/SharedObject.h"

/// The bytes of a font file. Each face that was made from them holds them, too, since FreeType reads them as long as
/// the face lives.
struct FontData : SharedObject
{
    explicit FontData(MemLabelId label) : SharedObject(label), bytes(label) {}
    dynamic_array<char> bytes;
};
using FontDataRef = SharedObjectRef<FontData>;
