#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Drawing.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
Material* MakeMaterial(const char* shader, const Color& color)
{
    auto* material = New<Material>(Shader::Find(shader));
    material->SetColor(Shader::PropertyToID("_Color"), color);
    return material;
}

/// A square, one unit wide.
Mesh* MakeSquare()
{
    const Vector3 corners[] = {{-0.5F, -0.5F, 0}, {-0.5F, 0.5F, 0}, {0.5F, 0.5F, 0}, {0.5F, -0.5F, 0}};
    const int32_t triangles[] = {0, 1, 2, 0, 2, 3};
    auto* square = New<Mesh>("Square");
    square->SetVertices(corners);
    square->SetTriangles(triangles);
    return square;
}

Matrix4x4 At(float x, float y)
{
    Matrix4x4 matrix;
    matrix.m[12] = x;
    matrix.m[13] = y;
    return matrix;
}

/// A red square on the left, and what the shader makes of four vertices.
void DrawWithFrame()
{
    Graphics::RenderMesh({.material = MakeMaterial("Sprites/Default", {1, 0, 0, 1})}, MakeSquare(), At(-1, 1));
    Graphics::RenderPrimitives(
        {.worldBounds = {{0, 0, 0}, {1, 1, 1}}, .material = MakeMaterial("Corners", {0, 1, 0, 1})},
        MeshTopology::kQuads, 4);
    Mesh* const nothing = nullptr;
    ExpectThrows<System::NullReferenceException>([&] { Graphics::RenderMesh({}, nothing, At(0, 0)); });
}

/// A red square on the left, a blue one on the right, which is mirrored, and green ones above and below them.
void DrawCrowd()
{
    Material* material = MakeMaterial("Crowd", {1, 1, 1, 1});
    auto* properties = New<MaterialPropertyBlock>();
    properties->SetVectorArray(Shader::PropertyToID("_Color"), Array<Vector4>::New({{1, 0, 0, 1}, {0, 0, 1, 1}}));
    Matrix4x4 places[] = {At(-1, 0), At(1, 0)};
    places[1].m[0] = -1;
    const auto draw = [&]
    { Graphics::RenderMeshInstanced({.material = material, .properties = properties}, MakeSquare(), places); };
    ExpectThrows<System::InvalidOperationException>(draw);
    material->SetEnableInstancing(true);
    draw();

    const std::pair<const char*, Matrix4x4> leaves[] = {{"Sprites/Default", At(0, 1)}, {"Unlit/Color", At(0, -1)}};
    for (const auto& [shader, place] : leaves)
    {
        Material* leaf = MakeMaterial(shader, {0, 1, 0, 1});
        leaf->SetEnableInstancing(true);
        Graphics::RenderMeshInstanced({.material = leaf}, MakeSquare(), {&place, 1});
    }
}

/// Draws on top of the finished frame, outside of any command buffer.
void DrawAtOnce()
{
    Graphics::DrawProceduralNow(MeshTopology::kTriangles, 3); // refused: there is no pass
    MakeMaterial("Sprites/Default", {0, 0, 1, 1})->SetPass(0);
    Graphics::DrawMeshNow(MakeSquare(), At(1, 1));

    MakeMaterial("Sprites/Default", {1, 1, 1, 1})->SetPass(0);
    GL::PushMatrix();
    GL::LoadOrtho();
    GL::Begin(GL::kQuads);
    GL::Color({1, 1, 0, 1});
    for (const Vector3& corner : {Vector3{0, 0, 0}, {0, 0.25F, 0}, {1, 0.25F, 0}, {1, 0, 0}})
        GL::Vertex(corner);
    GL::End();
    GL::PopMatrix();
    GL::PopMatrix(); // refused: there is no other
    ExpectThrows<System::ArgumentException>([] { GL::Begin(GL::Mode(6)); });
}

/// A texture with a slice for each.
void FillEyes()
{
    constexpr int32_t kSlices = 5, kForTwoEyes = 2;
    RenderTexture::SetActive(New<RenderTexture>(RenderTextureDescriptor{
        .width = 4, .height = 4, .volumeDepth = 2, .mipCount = 1, .dimension = kSlices, .vrUsage = kForTwoEyes}));
    GL::Clear({0, 1, 0, 1});
}

const auto s_DrawCalls = Class<void>("Game.DrawCalls")
                             .StaticMethod("DrawWithFrame", &DrawWithFrame)
                             .StaticMethod("DrawCrowd", &DrawCrowd)
                             .StaticMethod("DrawAtOnce", &DrawAtOnce)
                             .StaticMethod("FillEyes", &FillEyes);
} // namespace
