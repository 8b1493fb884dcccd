/*
 * Binds the script calls that create, fill, read and destroy material property blocks, each of
 * which is a ShaderPropertySheet of its own. Creating a block puts it into s_Blocks, where
 * ForEachMaterialPropertyBlock can reach it until Destroy takes it out. Between those two, the
 * setters write straight to the sheet, with no saved copy behind it, and the getters look a value
 * up by name and type. The single-value getters here log nothing for a missing value and return a
 * neutral one.
 */
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Player/AssetHolders.h"
#include "Runtime/Shaders/MaterialPropertyBlocks.h"
#include "Runtime/Shaders/ShaderPropertyCalls.h"
#include "Runtime/Shaders/TexturesOfSheet.h"

// Joined to the literal after it by the compiler, so BLOCK "Clear" is
// "QuarnEngine.MaterialPropertyBlock::Clear".
#define BLOCK "QuarnEngine.MaterialPropertyBlock::"

namespace
{
using Block = Required<ShaderPropertySheet, "_quarn_self">;

// Tells the shared templates BindHasProperty and BindPropertyArray how to reach the sheet behind a
// script's block.
struct BlockValues
{
    using Self = Block;
    static const ShaderPropertySheet& Read(const Self& self) { return *self; }
    static void SetArray(const Self& self, FastPropertyName name, ShaderPropertyType type, const void* data,
                         uint32_t count)
    {
        self->SetArray(name, type, data, count);
    }
};

/// Returns 0, or nothing, when the block has no such value.
template <class T, ShaderPropertyType kType>
T Get(Block self, FastPropertyName name)
{
    // The data is cast without a check, so T has to be the type that the sheet stores for kType,
    // such as int32_t for kShaderPropInt.
    const ShaderProperty property = self->FindProperty(name, kType);
    return property ? *static_cast<const T*>(property.data) : T();
}

Vector4f GetVector(Block self, FastPropertyName name)
{
    const ShaderProperty property = self->FindProperty(name, kShaderPropVector);
    return property ? property.GetVector() : Vector4f(0, 0, 0, 0);
}

Matrix4x4f GetMatrix(Block self, FastPropertyName name)
{
    // A missing matrix reads as the identity, where the other values read as zeros.
    const ShaderProperty property = self->FindProperty(name, kShaderPropMatrix);
    return property ? *static_cast<const Matrix4x4f*>(property.data) : Matrix4x4f::identity;
}

void BindValues()
{
    BindInternalCall(BLOCK "SetIntImpl",
                     [](Block self, FastPropertyName name, int32_t value) { self->SetInt(name, value); });
    BindInternalCall(BLOCK "SetFloatImpl",
                     [](Block self, FastPropertyName name, float value) { self->SetFloat(name, value); });
    BindInternalCall(BLOCK "SetVectorImpl_Injected",
                     [](Block self, FastPropertyName name, const Vector4f& value) { self->SetVector(name, value); });
    // Passes kShaderPropColor along with the four floats, so the sheet is told that they are a
    // color. The call for vectors passes no type.
    BindInternalCall(BLOCK "SetColorImpl_Injected", [](Block self, FastPropertyName name, const ColorRGBAf& color)
                     { self->SetVector(name, Vector4f(color.r, color.g, color.b, color.a), kShaderPropColor); });
    BindInternalCall(BLOCK "SetMatrixImpl_Injected",
                     [](Block self, FastPropertyName name, const Matrix4x4f& value) { self->SetMatrix(name, value); });
    BindInternalCall<&Get<int32_t, kShaderPropInt>>(BLOCK "GetIntImpl");
    BindInternalCall<&Get<float, kShaderPropFloat>>(BLOCK "GetFloatImpl");
    BindInternalCall<&GetVector>(BLOCK "GetVectorImpl_Injected");
    BindInternalCall(BLOCK "GetColorImpl_Injected",
                     [](Block self, FastPropertyName name) { return self->GetColor(name); });
    BindInternalCall<&GetMatrix>(BLOCK "GetMatrixImpl_Injected");
}

void BindResources()
{
    using TheTexture = Required<Texture, "value">;
    using TheRenderTexture = Required<RenderTexture, "value">;
    BindInternalCall(BLOCK "SetTextureImpl", [](Block self, FastPropertyName name, TheTexture texture)
                     { self->SetTextureObject(name, &*texture); });
    BindInternalCall(BLOCK "SetRenderTextureImpl",
                     [](Block self, FastPropertyName name, TheRenderTexture texture, RenderTextureSubElement element)
                     { self->SetRenderTextureObject(name, &*texture, element); });
    BindInternalCall(BLOCK "GetTextureImpl",
                     [](Block self, FastPropertyName name)
                     {
                         // Has to run before the lookup, which returns what the sheet holds at
                         // that moment.
                         RestoreUnloadedTextures(*self);
                         return self->GetTexture(name);
                     });
    // Scripts have two names for this call, and both take a GraphicsBuffer, so one function serves
    // them. The constant buffers below work the same way.
    for (const char* name : {BLOCK "SetBufferImpl", BLOCK "SetGraphicsBufferImpl"})
        BindInternalCall(name, [](Block self, FastPropertyName property, Held<GraphicsBuffer> buffer)
                         { self->SetBuffer(property, buffer); });
    for (const char* name : {BLOCK "SetConstantBufferImpl", BLOCK "SetConstantGraphicsBufferImpl"})
        BindInternalCall(name, [](Block self, FastPropertyName property, Held<GraphicsBuffer> buffer, int32_t offset,
                                  int32_t size) { self->SetConstantBuffer(property, buffer, offset, size); });
}

/// The part of the list that both have.
template <class T>
std::span<const T> GetSource(std::span<const T> list, int32_t start, int32_t count)
{
    // Negative numbers become 0 before the cast to size_t, which would turn them into huge values.
    // With 10 elements, start 8 and count 5, `first` is 8 and min(10 - 8, 5) = 2 elements remain.
    // A start of 20 is cut to 10 and leaves an empty part.
    const size_t first = std::min(list.size(), size_t(std::max(start, 0)));
    return list.subspan(first, std::min(list.size() - first, size_t(std::max(count, 0))));
}

using TheBlock = Required<ShaderPropertySheet, "properties">;

void CopySHCoefficientArraysFrom(TheBlock block, std::span<const SphericalHarmonicsL2> probes, int32_t start,
                                 int32_t destStart, int32_t count)
{
    const auto source = GetSource(probes, start, count);
    // The block is told the size of the clipped part and not `count`, so it reads no further than
    // the list goes. When nothing is left, the block isn't touched at all.
    if (!source.empty())
        block->CopySHCoefficientArraysFrom(source.data(), uint32_t(destStart), uint32_t(source.size()));
}

void CopyProbeOcclusionArrayFrom(TheBlock block, std::span<const Vector4f> occlusion, int32_t start, int32_t destStart,
                                 int32_t count)
{
    // Clipped in the same way as the probes above.
    const auto source = GetSource(occlusion, start, count);
    if (!source.empty())
        block->CopyProbeOcclusionArrayFrom(source.data(), uint32_t(destStart), uint32_t(source.size()));
}

void BindProbes()
{
    BindInternalCall<&CopySHCoefficientArraysFrom>(BLOCK "Internal_CopySHCoefficientArraysFrom");
    BindInternalCall<&CopyProbeOcclusionArrayFrom>(BLOCK "Internal_CopyProbeOcclusionArrayFrom");
}

AssetHolders<ShaderPropertySheet> s_Blocks(&AppendTextures);

void Destroy(ShaderPropertySheet* block)
{
    // Taken out of the holder before the release, so that ForEachMaterialPropertyBlock can't come
    // across a sheet that is already gone.
    s_Blocks.Remove(block);
    // Null is accepted and has nothing to release.
    if (block)
        block->Release();
}

const CoreInternalCalls s_Calls(
    []
    {
        // The label is given twice: first for the allocation of the sheet itself, then as the
        // argument of its constructor. The block is in s_Blocks before the script gets it.
        BindInternalCall(BLOCK "CreateImpl",
                         [] { return s_Blocks.Add(NewWithLabel<ShaderPropertySheet>(kMemMaterial, kMemMaterial)); });
        BindInternalCall<&Destroy>(BLOCK "DestroyImpl");
        BindInternalCall(BLOCK "get_isEmpty", [](Block self) { return self->IsEmpty(); });
        BindInternalCall(BLOCK "Clear", [](Block self, bool) { self->Clear(); });
        BindValues();
        BindResources();
        BindProbes();

        BindInternalCall(BLOCK "HasPropertyImpl",
                         [](Block self, FastPropertyName name) { return self->HasProperty(name); });
// #kind turns the first argument into text, so BIND_HAS(Float, kShaderPropFloat) binds
// "HasFloatImpl". The kind must therefore be spelled as in the script's method.
#define BIND_HAS(kind, type) BindHasProperty<BlockValues, type>(BLOCK "Has" #kind "Impl")
        BIND_HAS(Float, kShaderPropFloat);
        BIND_HAS(Int, kShaderPropInt);
        BIND_HAS(Vector, kShaderPropVector);
        BIND_HAS(Matrix, kShaderPropMatrix);
        BIND_HAS(Texture, kShaderPropTexture);
        BIND_HAS(ConstantBuffer, kShaderPropConstantBuffer);
        BIND_HAS(Buffer, kShaderPropBuffer);
#undef BIND_HAS
// Binds four calls at once. For Float these are SetFloatArrayImpl, GetFloatArrayImpl,
// GetFloatArrayCountImpl and ExtractFloatArrayImpl.
#define BIND_ARRAY(T, kind, type)                                                                                      \
    BindPropertyArray<BlockValues, T, T, type>(BLOCK "Set" #kind "ArrayImpl", BLOCK "Get" #kind "ArrayImpl",           \
                                               BLOCK "Get" #kind "ArrayCountImpl", BLOCK "Extract" #kind "ArrayImpl")
        BIND_ARRAY(float, Float, kShaderPropFloat);
        BIND_ARRAY(Vector4f, Vector, kShaderPropVector);
        BIND_ARRAY(Matrix4x4f, Matrix, kShaderPropMatrix);
#undef BIND_ARRAY
    });
} // namespace

void ForEachMaterialPropertyBlock(void (*function)(ShaderPropertySheet& block))
{
    // Takes a plain function pointer, so a lambda passed by a caller can't capture anything.
    s_Blocks.ForEach(function);
}
