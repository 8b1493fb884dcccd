/*
 * Checks the calls that turn lists of vertex attributes into UI vertices and back, and the
 * properties of a canvas and its renderer. CheckStreams feeds one set of lists through three calls
 * in a row: the first builds the vertices that the other two take apart, and these write into the
 * lists that were the input before. CheckCanvas works on objects of its own, so the two can run in
 * either order.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Canvas.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/TextRendering.h"

using namespace QuarnEngine;

namespace
{
template <class T>
List<T>* MakeList(std::initializer_list<T> items)
{
    auto* list = New<List<T>>();
    for (const T& item : items)
        list->Add(item);
    return list;
}

/// Builds vertices from a list for each attribute, and takes them apart again.
void CheckStreams()
{
    auto* vertices = New<List<UIVertex>>();
    auto* positions = MakeList<Vector3>({{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}});
    auto* colors = MakeList<Color32>({{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 9, 9, 9}, {0, 0, 0, 0}});
    // With two entries for four corners, this shows what a vertex gets when its index is past the
    // end of one list only.
    auto* texCoords = MakeList<Vector4>({{0, 0, 0, 0}, {0, 1, 0, 0}}); // shorter than the others
    auto* none = New<List<Vector4>>();
    auto* normals = New<List<Vector3>>();
    // There is one vertex for each index, not for each position, so these seven make seven
    // vertices. The 77 is past the end of every list.
    auto* indices = MakeList<int32_t>({0, 1, 2, 2, 3, 0, 77});
    CallEngine<"QuarnEngine.CanvasRenderer::CreateUIVertexStreamInternal">(vertices, positions, colors, texCoords, none,
                                                                           none, none, normals, none, indices);
    Expect(vertices->Count() == 7 && (*vertices)[3].position == Vector3{1, 1, 0} && (*vertices)[1].color[1] == 6);
    // Vertex 3 has index 2, for which there is no texture coordinate, so it gets zeros.
    Expect((*vertices)[1].uv0.y == 1 && (*vertices)[3].uv0.y == 0);
    // Index 77 gives a vertex of defaults: at the origin, with a normal towards -z and an opaque
    // alpha.
    Expect((*vertices)[6].position == Vector3{} && (*vertices)[6].normal.z == -1 && (*vertices)[6].color[3] == 255);

    auto* tangents = New<List<Vector4>>();
    CallEngine<"QuarnEngine.CanvasRenderer::SplitUIVertexStreamsInternal">(vertices, positions, colors, texCoords, none,
                                                                           none, none, normals, tangents);
    // Splitting doesn't merge equal vertices again: the four positions have become seven, and
    // number 4 is that of index 3.
    Expect(positions->Count() == 7 && (*positions)[4] == Vector3{1, 0, 0} && (*tangents)[0].w == -1);
    CallEngine<"QuarnEngine.CanvasRenderer::SplitIndicesStreamsInternal">(vertices, indices);
    // The old indices are replaced by a plain count from 0 to 6, which fits the split lists.
    Expect(indices->Count() == 7 && (*indices)[6] == 6);
}

void CheckCanvas()
{
    auto* canvas = New<GameObject>("canvas")->AddComponent<Canvas>(); // which brings a rectangle
    Expect(canvas->GetComponent<RectTransform>());
    canvas->SetRenderMode(RenderMode::kScreenSpaceOverlay);
    canvas->SetSortingOrder(32768);
    // The order is kept in 16 bits with a sign, so 32768 wraps to -32768.
    Expect(canvas->GetSortingOrder() == -32768 && canvas->IsRootCanvas() && canvas->GetRootCanvas() == canvas);
    canvas->SetNormalizedSortingGridSize(2.9F);
    Expect(canvas->GetNormalizedSortingGridSize() == 1);
    Expect(Canvas::GetDefaultCanvasMaterial() ==
           CallEngine<"QuarnEngine.Canvas::GetDefaultCanvasTextMaterial", Material*>());

    auto* image = New<GameObject>("image")->AddComponent<CanvasRenderer>();
    image->SetColor({1, 0.5F, 0, 1});
    // The renderer has no canvas above it, hence the depth of -1.
    Expect(image->GetColor().g == 0.5F && image->GetAbsoluteDepth() == -1 && !image->GetMesh());
}

const auto s_CanvasCalls = Class<void>("Game.CanvasCalls")
                               .StaticMethod("CheckStreams", &CheckStreams)
                               .StaticMethod("CheckCanvas", &CheckCanvas);
} // namespace
