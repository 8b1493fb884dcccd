// What scripts ask of canvas renderers, and of the lists that canvas meshes are made of.

#include "Modules/TextRendering/TextGenerator.h"
#include "Modules/UI/CanvasCalls.h"
#include "Modules/UI/CanvasRenderer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Shaders/Material.h"

#include <numeric>

// A macro and not a constant, because the compiler joins string literals that stand side by side:
// RENDERER "::Clear" becomes "QuarnEngine.CanvasRenderer::Clear".
#define RENDERER "QuarnEngine.CanvasRenderer"

// --- Vertices as one list, and as a list for each attribute ---

template <class T>
using List = ListResults<T, "">;

// The split and create functions build a local array of lists that is walked with the same index
// as this table, so the order must agree: place 2 here is uv2, and place 2 there must be the list
// for uv2.
static constexpr Vector4f UIVertex::*kTexCoords[] = {&UIVertex::uv0, &UIVertex::uv1, &UIVertex::uv2, &UIVertex::uv3};

// Copies one attribute out of the vertices, in their order and number, so that element i of the
// filled list belongs to vertex i.
template <class T>
static void FillAttribute(const List<T>& list, const dynamic_array<UIVertex>& vertices, T UIVertex::*attribute)
{
    dynamic_array<T> values(kMemTempAlloc);
    values.reserve(vertices.size());
    for (const UIVertex& vertex : vertices)
        values.push_back(vertex.*attribute);
    list.Fill(values);
}

static void SplitUIVertexStreams(List<UIVertex> list, List<Vector3f> positions, List<ColorRGBA32> colors,
                                 List<Vector4f> uv0, List<Vector4f> uv1, List<Vector4f> uv2, List<Vector4f> uv3,
                                 List<Vector3f> normals, List<Vector4f> tangents)
{
    const std::span<const UIVertex> elements = list.GetElements();
    // The vertices are copied before the first Fill, so that the steps below read memory that this
    // function owns and do not depend on what filling lists does to the script's memory.
    const dynamic_array<UIVertex> vertices(elements.data(), elements.data() + elements.size(), kMemTempAlloc);
    FillAttribute(positions, vertices, &UIVertex::position);
    FillAttribute(normals, vertices, &UIVertex::normal);
    FillAttribute(tangents, vertices, &UIVertex::tangent);
    FillAttribute(colors, vertices, &UIVertex::color);
    // Must follow the order of kTexCoords, whose size also sets the number of rounds.
    const List<Vector4f>* const texCoords[] = {&uv0, &uv1, &uv2, &uv3};
    for (size_t set = 0; set < std::size(kTexCoords); ++set)
        FillAttribute(*texCoords[set], vertices, kTexCoords[set]);
}

// Numbers the vertices in their order, so three vertices give 0, 1, 2. Only the count of the
// vertices matters. This fits CreateUIVertexStream, which makes a separate vertex for each index,
// so that no vertex has to be shared.
static void SplitIndicesStreams(List<UIVertex> vertices, List<int32_t> indices)
{
    dynamic_array<int32_t> numbers(vertices.GetElements().size(), kMemTempAlloc);
    std::iota(numbers.begin(), numbers.end(), 0);
    indices.Fill(numbers);
}

/// Sets an attribute of the vertices. Those for which the list has no element keep their default.
template <class T>
static void SetAttribute(dynamic_array<UIVertex>& vertices, const List<T>& list, std::span<const int32_t> indices,
                         T UIVertex::*attribute)
{
    // The cast to size_t turns a negative index into a huge number, so a single comparison rejects
    // indices at both ends. With two values, the indices 1, -1, 2 set vertex 0 from values[1] and
    // leave the other two alone. The vertices must be at least as many as the indices, as they are
    // written without a check.
    const std::span<const T> values = list.GetElements();
    for (size_t i = 0; i < indices.size(); ++i)
        if (size_t(indices[i]) < values.size())
            vertices[i].*attribute = values[indices[i]];
}

/// A vertex for each index.
static void CreateUIVertexStream(List<UIVertex> list, List<Vector3f> positions, List<ColorRGBA32> colors,
                                 List<Vector4f> uv0, List<Vector4f> uv1, List<Vector4f> uv2, List<Vector4f> uv3,
                                 List<Vector3f> normals, List<Vector4f> tangents, List<int32_t> indexList)
{
    // What a vertex keeps where a list is too short. Position and texture coordinates are zeroed
    // here; normal, tangent and color stay as UIVertex itself sets them up.
    UIVertex plain;
    plain.position = Vector3f::kZero;
    for (const auto texCoord : kTexCoords)
        plain.*texCoord = Vector4f(0, 0, 0, 0);
    // A view into the script's list, not a copy. Its last use is before Fill writes the result.
    const std::span<const int32_t> indices = indexList.GetElements();
    dynamic_array<UIVertex> vertices(kMemTempAlloc);
    // The size comes from the indices, not from the positions: four positions with the indices 0,
    // 1, 2, 2, 3, 0 give six vertices, of which the third and the fourth are equal.
    vertices.resize(indices.size(), plain);
    SetAttribute(vertices, positions, indices, &UIVertex::position);
    SetAttribute(vertices, normals, indices, &UIVertex::normal);
    SetAttribute(vertices, tangents, indices, &UIVertex::tangent);
    SetAttribute(vertices, colors, indices, &UIVertex::color);
    const List<Vector4f>* const texCoords[] = {&uv0, &uv1, &uv2, &uv3};
    for (size_t set = 0; set < std::size(kTexCoords); ++set)
        SetAttribute(vertices, *texCoords[set], indices, kTexCoords[set]);
    list.Fill(vertices);
}

// --- Renderers ---

template <CanvasRenderer::List kList>
static void BindMaterials(const char* count, const char* get, const char* set)
{
    // kList is a template parameter, so the lambdas can use it without capturing anything. These
    // two need that, because a lambda that is itself a template argument must not have captures.
    BindProperty<[](const CanvasRenderer& self) { return self.GetMaterialCount(kList); },
                 [](CanvasRenderer& self, int32_t value) { self.SetMaterialCount(value, kList); }>(RENDERER, count);
    BindInternalCall(get, [](const CanvasRenderer& self, int32_t index) { return self.GetMaterial(index, kList); });
    // The material comes before the index here, while the getter takes the index alone. The list
    // is not for scripts to choose: it is fixed by the name they call.
    BindInternalCall(set, [](CanvasRenderer& self, PPtr<Material> material, int32_t index)
                     { self.SetMaterial(material, index, kList); });
}

// Ties script names to native functions. The strings have to match the declarations on the script
// side letter by letter. Properties bound with one function have a getter only, so scripts can
// read them but not set them.
void RegisterCanvasRendererCalls()
{
    using R = CanvasRenderer;
    // The count is a bare property name, since BindProperty gets the class separately. The other
    // two are complete names with the class in front.
    BindMaterials<R::kMaterials>("materialCount", RENDERER "::GetMaterial", RENDERER "::SetMaterial");
    BindMaterials<R::kPopMaterials>("popMaterialCount", RENDERER "::GetPopMaterial", RENDERER "::SetPopMaterial");
    BindProperty<&R::GetHasPopInstruction, &R::SetHasPopInstruction>(RENDERER, "hasPopInstruction");
    BindProperty<&R::GetAbsoluteDepth>(RENDERER, "absoluteDepth");
    BindProperty<&R::GetRelativeDepth>(RENDERER, "relativeDepth");
    BindProperty<&R::HasMoved>(RENDERER, "hasMoved");
    BindProperty<&R::GetCull, &R::SetCull>(RENDERER, "cull");
    BindProperty<&R::GetCullTransparentMesh, &R::SetCullTransparentMesh>(RENDERER, "cullTransparentMesh");
    BindProperty<&R::GetHasRectClipping>(RENDERER, "hasRectClipping");
    // A lambda with a deduced return type returns by value, even where the method it calls returns
    // a reference.
    BindProperty<[](const R& self) { return self.GetClippingSoftness(); }, &R::SetClippingSoftness>(RENDERER,
                                                                                                    "clippingSoftness");
    BindInternalCall<&R::SetColor>(RENDERER "::SetColor_Injected");
    BindInternalCall(RENDERER "::GetColor_Injected", [](const R& self) { return self.GetColor(); });
    BindInternalCall<&R::EnableRectClipping>(RENDERER "::EnableRectClipping_Injected");
    BindInternalCall<&R::DisableRectClipping>(RENDERER "::DisableRectClipping");
    BindInternalCall<&R::SetTexture>(RENDERER "::SetTexture");
    BindInternalCall<&R::SetAlphaTexture>(RENDERER "::SetAlphaTexture");
    BindInternalCall<&R::SetMesh>(RENDERER "::SetMesh");
    BindInternalCall<&R::GetMesh>(RENDERER "::GetMesh");
    BindInternalCall<&R::Clear>(RENDERER "::Clear");
    BindInternalCall<&R::GetInheritedAlpha>(RENDERER "::GetInheritedAlpha");
    // These three are free functions that take lists and no renderer.
    BindInternalCall<&SplitIndicesStreams>(RENDERER "::SplitIndicesStreamsInternal");
    BindInternalCall<&SplitUIVertexStreams>(RENDERER "::SplitUIVertexStreamsInternal");
    BindInternalCall<&CreateUIVertexStream>(RENDERER "::CreateUIVertexStreamInternal");
}
