#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/UIToolkit.h"

using namespace QuarnEngine;
using namespace QuarnEngine::UIElements;

namespace
{
void CheckShapes()
{
    RectParams rect;
    rect.rect = {10, 20, 100, 50};
    rect.ids = {7, {1, 2, 3, 4}};
    MeshWriteData mesh = MeshBuilderNative::MakeSolidRect(rect, 0.5F);
    Expect(mesh.vertexCount == 12 && mesh.indexCount == 12 && mesh.vertices[2].position == Vector3{60, 45, 0.5F});
    Expect(mesh.vertices[0].flags[3] == 1 && mesh.vertices[0].pageIds[3] == 2 && mesh.vertices[0].ids[3] == 3);
    rect.textureSize = {64, 64};
    rect.slices[3] = 1; // is enough for slices
    Expect(MeshBuilderNative::MakeTexturedRect(rect, 0).vertexCount == 8);

    BorderParams border;
    border.rect = {0, 0, 100, 60};
    for (float& width : border.widths)
        width = 4;
    border.colors[3] = {0, 0, 1, 1};
    mesh = MeshBuilderNative::MakeBorder(border, 0);
    Expect(mesh.vertexCount == 32 && mesh.vertices[31].tint[2] == 255 && mesh.vertices[31].tint[0] == 0);
}

void CheckVectorImages()
{
    auto* vertices = Array<Vertex>::New(4);
    for (int i = 0; i < 4; ++i)
    {
        (*vertices)[i].position = {i % 2 * 100.0F, i / 2 * 100.0F, 0};
        (*vertices)[i].tint[0] = 255;
        (*vertices)[i].settingIndex[0] = 1;
        (*vertices)[i].settingIndex[1] = 255;
    }
    auto* indices = Array<uint16_t>::New({0, 1, 2, 2, 1, 3});
    int32_t vertexCount = -1, indexCount = -1;
    MeshWriteData mesh = MeshBuilderNative::MakeVectorGraphicsStretchBackground(
        vertices, indices, 100, 100, {0, 0, 200, 100}, {0, 0, 1, 1}, 2, {0.5F, 1, 1, 1}, {1, {5, 6, 7, 8}}, 3,
        vertexCount, indexCount);
    Expect(vertexCount == 4 && indexCount == 6 && mesh.vertexCount == 4);
    const Vertex& last = mesh.vertices[3];
    Expect(last.position == Vector3{150, 100, 0} && last.tint[0] == 128 && last.settingIndex[0] == 2 &&
           last.settingIndex[1] == 2 && last.ids[3] == 7 && last.pageIds[2] == 5 && last.flags[3] == 1);

    mesh = MeshBuilderNative::MakeVectorGraphics9SliceBackground(vertices, indices, 100, 100, {0, 0, 200, 50},
                                                                 {10, 10, 10, 10}, {1, 1, 1, 1}, {}, 0);
    Expect(mesh.vertexCount > 4 && mesh.vertices[3].position == Vector3{200, 50, 0});
    (*indices)[5] = 4;
    Expect(MeshBuilderNative::MakeVectorGraphics9SliceBackground(vertices, indices, 100, 100, {0, 0, 200, 50}, {},
                                                                 {1, 1, 1, 1}, {}, 0)
               .indexCount == 0);
}

void CheckPainter()
{
    UIPainter2D painter(1);
    Expect(painter.GetLineWidth() == 1 && painter.GetMiterLimit() == 10 && painter.GetStrokeColor().a == 1);
    painter.SetMiterLimit(0.5F);
    painter.SetLineWidth(3);
    painter.SetLineCap(1);
    painter.SetLineJoin(2);
    painter.SetFillColor({0, 1, 0, 1});
    Expect(painter.GetMiterLimit() == 1 && painter.GetLineWidth() == 3 && painter.GetLineCap() == 1);
    Expect(painter.GetLineJoin() == 2 && painter.GetFillColor().g == 1);

    painter.BeginPath();
    painter.MoveTo({10, 10});
    painter.LineTo({50, 10});
    MeshWriteData mesh = painter.Stroke();
    Expect(mesh.vertexCount == 6 + 2 * 5 && mesh.indexCount == 12 + 2 * 9);
    painter.ArcTo({90, 10}, {90, 50}, 10);
    painter.Arc({50, 50}, 40, 0, 1);
    painter.BezierCurveTo({40, 90}, {20, 90}, {10, 50});
    painter.QuadraticCurveTo({0, 30}, {10, 20});
    painter.ClosePath();
    mesh = painter.Fill();
    Expect(mesh.indexCount > 0 && mesh.vertices[0].tint[1] == 255);

    // One colour turns the gradient off, but it can still be asked for.
    auto* gradient = New<Gradient>();
    gradient->SetKeys({{{1, 0, 0, 1}, 0}, {{0, 0, 1, 1}, 1}}, {{1, 0}, {1, 1}});
    painter.SetStrokeGradient(gradient);
    mesh = painter.Stroke();
    Expect(mesh.vertices[0].tint[0] == 255 && mesh.vertices[mesh.vertexCount - 1].tint[0] < 20);
    painter.SetStrokeColor({0, 1, 0, 1});
    Expect(painter.Stroke().vertices[0].tint[1] == 255);
    Expect(painter.GetStrokeGradient()->Evaluate(1).b == 1);
    painter.Reset();
    Expect(painter.GetLineWidth() == 1 && painter.Fill().vertexCount == 0);
}

const auto s_MeshBuilderCalls = Class<void>("Game.MeshBuilderCalls")
                                    .StaticMethod("CheckShapes", &CheckShapes)
                                    .StaticMethod("CheckVectorImages", &CheckVectorImages)
                                    .StaticMethod("CheckPainter", &CheckPainter);
} // namespace
