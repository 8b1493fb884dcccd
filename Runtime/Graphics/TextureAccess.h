#pragma once

#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureAccessResult.h"

#include <algorithm>

// These help scripts to make textures, and to get at their pixels.

/// Returns whether it went well. Otherwise it raises an exception that names the class and the operation: "SetPixels".
bool ReportTextureAccess(TextureAccessResult result, const char* operation, const Texture& texture,
                         ScriptingExceptionPtr* exception);

/// Makes an array of colours, which `read` fills. Null with an exception.
template <class Color, class Read>
ScriptingArrayPtr ReadTexturePixels(const char* operation, const Texture& texture, uint64_t count, Read read,
                                    ScriptingExceptionPtr* exception)
{
    TextureAccessResult result = kTextureAccessNoData;
    ScriptingArrayPtr array = nullptr;
    if (texture.GetIsReadable())
    {
        array = count <= INT32_MAX ? scripting_array_new(GetScriptingClassOf<Color>(), count) : nullptr;
        result = array ? read(GetScriptingArrayElements<Color>(array)) : kTextureAccessNoArray;
    }
    return ReportTextureAccess(result, operation, texture, exception) ? array : nullptr;
}

/// Runs `write`, unless the texture is not for scripts to write.
template <class Write>
void WriteTexturePixels(const char* operation, const Texture& texture, Write write, ScriptingExceptionPtr* exception)
{
    ReportTextureAccess(texture.GetIsReadable() ? write() : kTextureAccessNoData, operation, texture, exception);
}

/// How many pixels a side of a level has.
inline uint64_t GetLevelSide(int size, int mip)
{
    return mip >= 0 && mip < 32 ? uint64_t(std::max(size >> mip, 1)) : 1;
}

/// Call it when a script has made the wrapper of a new texture: it makes the texture itself, which `initialize` gives
/// its size. Returns false when that fails: then there is none.
template <class T, class Initialize>
bool CreateTextureForScript(ScriptingObjectPtr wrapper, Initialize initialize)
{
    T* texture =
        static_cast<T*>(Object::Produce(T::GetClassType(), T::GetClassType(), 0, kMemTexture, kCreateObjectDefault));
    texture->Reset();
    if (!initialize(*texture))
    {
        DeleteObjectInternal(texture);
        return false;
    }
    AttachManagedWrapper(wrapper, texture);
    texture->AwakeFromLoad(kAwakeInstantiated);
    return true;
}

/// Call it when others have made a new texture in place of the one that they gave to the engine before.
void UpdateExternalTexture(Texture& texture, void* native);
