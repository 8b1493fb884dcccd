/*
 * Lets scripts create terrain layers and read and write their fields. BindTerrainLayerCalls makes
 * a getter and a setter for each field from one template, which takes the field as a compile-time
 * argument. Setters report a change only if the value differs.
 */
#include "Modules/Terrain/Splats/TerrainLayer.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture2D.h"

// Must stay a literal, since it is joined with "::Internal_Create" at compile time.
#define LAYER "QuarnEngine.TerrainLayer"

namespace
{
template <class T>
bool IsSame(const T& a, const T& b)
{
    return a == b;
}
// For colours this wins over the template, as a plain function does when both fit equally well.
// Tiny differences count as none, so the setter doesn't store them.
bool IsSame(const ColorRGBAf& a, const ColorRGBAf& b)
{
    return CompareApproximately(a, b, 1e-6F);
}

template <auto kField>
void BindField(const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<TerrainLayer>().*kField)>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>;
    BindProperty<[](TerrainLayer& self) { return self.*kField; },
                 [](TerrainLayer& self, Argument value)
                 {
                     // Without this, a script that sets an equal value again and again would
                     // report a change each time.
                     if (IsSame(self.*kField, value))
                         return;
                     self.*kField = value;
                     ReportObjectChanged(&self);
                 }>(LAYER, name);
}

void CreateTerrainLayer(ScriptingObjectPtr wrapper)
{
    const NativeTypeRecord& type = TerrainLayer::GetClassType();
    Object* layer = Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault);
    // Defaults and the script's wrapper are in place before the layer awakes.
    layer->Reset();
    AttachManagedWrapper(wrapper, layer);
    layer->AwakeFromLoad(kAwakeInstantiated);
}
} // namespace

void BindTerrainLayerCalls()
{
    using L = TerrainLayer;
    BindInternalCall<&CreateTerrainLayer>(LAYER "::Internal_Create");
    BindField<&L::m_DiffuseTexture>("diffuseTexture");
    BindField<&L::m_NormalMapTexture>("normalMapTexture");
    BindField<&L::m_MaskMapTexture>("maskMapTexture");
    BindField<&L::m_TileSize>("tileSize");
    BindField<&L::m_TileOffset>("tileOffset");
    BindField<&L::m_Specular>("specular");
    BindField<&L::m_Metallic>("metallic");
    BindField<&L::m_Smoothness>("smoothness");
    BindField<&L::m_NormalScale>("normalScale");
    BindField<&L::m_DiffuseRemapMin>("diffuseRemapMin");
    BindField<&L::m_DiffuseRemapMax>("diffuseRemapMax");
    BindField<&L::m_MaskMapRemapMin>("maskMapRemapMin");
    BindField<&L::m_MaskMapRemapMax>("maskMapRemapMax");
}
