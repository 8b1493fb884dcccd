/*
 * Registers the native functions behind the script classes of the billboard asset and its
 * renderer. Reads take the shared data from GetData(), while writes go through the setters of the
 * asset, so that a change from a script follows the same path as one from the engine. The getter
 * template and BindList() build the calls from pointers to members, which leaves the names as the
 * main difference between the properties. All bindings sit in one function that a static object
 * receives.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Export/CreateForScript.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"
#include "Runtime/Shaders/Material.h"

// Macros rather than constants, since neighbouring string literals are joined when compiling:
// ASSET "::get_imageCount" gives "QuarnEngine.BillboardAsset::get_imageCount".
#define ASSET "QuarnEngine.BillboardAsset"
#define RENDERER "QuarnEngine.BillboardRenderer"

namespace
{
// The plain `auto` result drops the reference, so the caller gets a copy of the member and can't
// change shared data past the setters.
template <auto kMember>
auto Get(BillboardAsset& self)
{
    return self.GetData().*kMember;
}

/// The four calls of a list, each for arrays and for lists of the script.
template <class T, auto kMember, auto kSet, ParameterName kParameter>
void BindList(const char* get, const char* getInto, const char* set, const char* setFrom)
{
    BindInternalCall(get,
                     [](BillboardAsset& self)
                     {
                         const dynamic_array<T>& list = self.GetData().*kMember;
                         return StructArrayToScripting(list.data(), list.size(), GetScriptingClassOf<T>());
                     });
    BindInternalCall(getInto,
                     [](BillboardAsset& self, ListResults<T, "list"> list) { list.Fill(self.GetData().*kMember); });
    // kParameter names the array of the script. The two calls that work on lists name their
    // parameter "list" instead, whichever property they serve.
    BindInternalCall(set, [](BillboardAsset& self, Required<std::span<const T>, kParameter> values)
                     { (self.*kSet)(values); });
    // Elements of a script list end in the same setter as those of an array, so both forms change
    // the asset alike.
    BindInternalCall(setFrom,
                     [](BillboardAsset& self, ListResults<T, "list"> list) { (self.*kSet)(list.GetElements()); });
}

const CoreInternalCalls s_Calls(
    []
    {
        using A = BillboardAsset;
        using D = BillboardData;
        BindInternalCall(ASSET "::Internal_Create",
                         [](ScriptingObjectPtr wrapper) { CreateForScript<BillboardAsset>(wrapper, ""); });
        BindProperty<&Get<&D::width>, &A::SetWidth>(ASSET, "width");
        BindProperty<&Get<&D::height>, &A::SetHeight>(ASSET, "height");
        BindProperty<&Get<&D::bottom>, &A::SetBottom>(ASSET, "bottom");
        // Counts are of type size_t here, and the cast gives the script a signed 32-bit number.
        BindInternalCall(ASSET "::get_imageCount",
                         [](A& self) { return int32_t(self.GetData().imageTexCoords.size()); });
        BindInternalCall(ASSET "::get_vertexCount", [](A& self) { return int32_t(self.GetData().vertices.size()); });
        BindInternalCall(ASSET "::get_indexCount", [](A& self) { return int32_t(self.GetData().indices.size()); });
        BindProperty<&A::GetMaterial, &A::SetMaterial>(ASSET, "material");
        BindList<Vector4f, &D::imageTexCoords, &A::SetImageTexCoords, "imageTexCoords">(
            ASSET "::GetImageTexCoords", ASSET "::GetImageTexCoordsInternal", ASSET "::SetImageTexCoords",
            ASSET "::SetImageTexCoordsInternalList");
        BindList<Vector2f, &D::vertices, &A::SetVertices, "vertices">(
            ASSET "::GetVertices", ASSET "::GetVerticesInternal", ASSET "::SetVertices",
            ASSET "::SetVerticesInternalList");
        BindList<uint16_t, &D::indices, &A::SetIndices, "indices">(
            ASSET "::GetIndices", ASSET "::GetIndicesInternal", ASSET "::SetIndices", ASSET "::SetIndicesInternalList");
        BindInternalCall(ASSET "::MakeMaterialProperties",
                         [](A& self, Required<ShaderPropertySheet, "properties"> properties,
                            Required<Camera, "camera"> camera) { self.MakeMaterialProperties(*properties, *camera); });

        BindProperty<&BillboardRenderer::GetBillboard, &BillboardRenderer::SetBillboard>(RENDERER, "billboard");
    });
} // namespace
