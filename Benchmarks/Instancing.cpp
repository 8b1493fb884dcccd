/*
 * Draws 10,000 small cubes in a grid, once through BatchRenderer and once with direct OpenGL
 * calls, and finishes the rendering within each timed round. Both share the shader text, the cube
 * and the places from CubeScene. The engine's nodes are given only the world matrix, while the
 * plain version has all inverses computed before its loop.
 */
#include "GameData/Mesh.h"
#include "GameData/ShaderSource.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Runtime/Camera/Batches/BatchRenderer.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/BatchRendering.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <benchmark/benchmark.h>
#include <vector>

// Many cubes with a matrix and its inverse each, beside the plain calls of OpenGL with the numbers ready.

namespace
{
constexpr uint32_t kCubeCount = 10'000;

// An instance is two matrices of 64 bytes each, in the order in which DrawInstancesPlainGL stores
// them. light is taken from the inverse so that the shader really uses it. The plain version
// doesn't set quarn_BaseInstanceID, which keeps 0, the value of a uniform after linking.
const std::string kVertexText = R"(
struct Instance { mat4 quarn_ObjectToWorldArray, quarn_WorldToObjectArray; };
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
in vec3 in_POSITION0;
out float light;
void main()
{
    Instance instance = instances[gl_InstanceID + quarn_BaseInstanceID];
    gl_Position = instance.quarn_ObjectToWorldArray * vec4(in_POSITION0, 1);
    light = instance.quarn_WorldToObjectArray[0].x;
}
)";
const std::string kFragmentText = R"(
in float light;
out vec4 color;
void main() { color = vec4(light); }
)";

struct CubeScene : RenderingSystem
{
    CubeScene()
    {
        ReadStored(cube, GameData::Mesh(GameData::CubeMesh()));
        cube.AwakeFromLoad(kAwakeFromFile);
        cube.GetDrawData(mesh);
    }
    static Matrix4x4f GetPlace(uint32_t i)
    {
        // 100 cubes to a row, 0.02 apart, from -1 to 0.98. Cube 4,250, for example, is at x = 50 /
        // 50 - 1 = 0 and y = 42 / 50 - 1 = -0.16.
        Matrix4x4f place = Matrix4x4f::identity;
        place.SetScale({0.01F, 0.01F, 0.01F});
        place.SetPosition({float(i % 100) / 50 - 1, float(i / 100) / 50 - 1, 0});
        return place;
    }

    Mesh& cube = *MakeObject<Mesh>();
    DrawMeshData mesh;
};

void DrawInstances(benchmark::State& state)
{
    CubeScene scene;
    // A size defined ahead of this text wins; 2 holds only where there is none.
    const std::string arraySize = "#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE\n"
                                  "#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2\n"
                                  "#endif\n";
    Shader& shader =
        AddShader(GameData::ReadShaderSource("#pragma shader Cubes\n#pragma pass\n#pragma keywords INSTANCING_ON\n"
                                             "#pragma vertex\n" +
                                             arraySize + kVertexText + "#pragma fragment\n" + kFragmentText));
    Material& material = *Material::CreateMaterial(shader, 0);
    material.SetEnableInstancingVariants(true);
    const SharedMaterialData* data = material.AcquireSharedMaterialData();
    RenderNodeQueue queue(kMemRenderer);
    for (uint32_t i = 0; i < kCubeCount; ++i)
    {
        RenderNode& node = queue.AddNode();
        node.worldMatrix = CubeScene::GetPlace(i);
        // All nodes point to the one DrawMeshData of the scene, which therefore has to outlive the
        // queue.
        node.drawData = &scene.mesh;
        node.draw = &DrawMeshNode;
        node.drawBatch = &DrawBatchedRenderNodes;
        node.capabilities = RenderNode::kCanBeBatched | RenderNode::kCanBeInstanced;
    }
    MaterialPass pass = {data, &shader, &shader.GetRuntimeShader()->GetActiveSubShader().GetPass(0), 0, 0, {0, 0}};
    for (auto _ : state)
    {
        BatchRenderer batches(scene.window.device, queue);
        batches.ApplyPass(pass, GetGlobalShaderProperties());
        for (uint32_t i = 0; i < kCubeCount; ++i)
            batches.Add({i, 0});
        batches.Flush();
        scene.window.device.FinishRendering();
    }
    state.SetItemsProcessed(state.iterations() * kCubeCount);
    data->Release();
}
BENCHMARK(DrawInstances)->Unit(benchmark::kMillisecond)->UseRealTime();

void DrawInstancesPlainGL(benchmark::State& state)
{
    // 512 instances of 128 bytes are 65,536 bytes, the size uploaded for each draw. The number has
    // to agree with the one defined in head.
    constexpr uint32_t kArraySize = 512;
    CubeScene scene;
    GLApi& gl = static_cast<GfxDeviceGLES&>(scene.window.device).GetApi();
    const GLuint program = gl.glCreateProgram();
    const std::string head = "#version 150\n#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 512\n";
    const std::pair<GLenum, std::string> stages[] = {{GL_VERTEX_SHADER, head + kVertexText},
                                                     {GL_FRAGMENT_SHADER, head + kFragmentText}};
    for (const auto& [stage, text] : stages)
    {
        const GLuint shader = gl.glCreateShader(stage);
        const char* const source = text.c_str();
        gl.glShaderSource(shader, 1, &source, nullptr);
        gl.glCompileShader(shader);
        gl.glAttachShader(program, shader);
    }
    gl.glLinkProgram(program);
    gl.glUseProgram(program);
    gl.glEnable(GL_DEPTH_TEST);
    gl.glDepthFunc(GL_LEQUAL);
    gl.glEnable(GL_CULL_FACE);

    GLuint vertexArray, buffers[3];
    gl.glGenVertexArrays(1, &vertexArray);
    // Bound first, since it records the attribute and the index buffer that are set below.
    gl.glBindVertexArray(vertexArray);
    gl.glGenBuffers(3, buffers);
    const SharedMeshData& geometry = *scene.mesh.geometry;
    gl.glBindBuffer(GL_ARRAY_BUFFER, buffers[0]);
    gl.glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(geometry.vertices.GetDataSize()), geometry.vertices.GetData(),
                    GL_STATIC_DRAW);
    const GLuint position = GLuint(gl.glGetAttribLocation(program, "in_POSITION0"));
    // Refers to the buffer bound to GL_ARRAY_BUFFER at this moment. The null offset reads the
    // position from the start of each vertex.
    gl.glVertexAttribPointer(position, 3, GL_FLOAT, GL_FALSE, GLsizei(geometry.vertices.GetStream(0).stride), nullptr);
    gl.glEnableVertexAttribArray(position);
    gl.glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffers[1]);
    gl.glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(geometry.indices.size()), geometry.indices.data(),
                    GL_STATIC_DRAW);
    gl.glBindBuffer(GL_UNIFORM_BUFFER, buffers[2]);
    // A uniform block reads from slot 0 unless told otherwise, so the program needs no call to
    // bind it.
    gl.glBindBufferBase(GL_UNIFORM_BUFFER, 0, buffers[2]);

    std::vector<Matrix4x4f> matrices;
    // Rounded up to whole draws: (10,000 + 512) / 512 * 512 = 10,240. The last upload starts at
    // instance 9,728 and reads 512 as well, so a vector of just 10,000 would be read past its end.
    for (uint32_t i = 0; i < (kCubeCount + kArraySize) / kArraySize * kArraySize; ++i)
    {
        matrices.push_back(CubeScene::GetPlace(i));
        matrices.emplace_back();
        Matrix4x4f::Invert3DAffine(matrices[i * 2], matrices[i * 2 + 1]);
    }
    for (auto _ : state)
    {
        for (uint32_t first = 0; first < kCubeCount; first += kArraySize)
        {
            // Asks for new storage each time, so the driver need not wait for an earlier draw that
            // still reads the old one.
            gl.glBufferData(GL_UNIFORM_BUFFER, 65536, &matrices[first * 2], GL_STREAM_DRAW);
            // indices is counted in bytes, two for each index. 19 draws show 512 cubes each, and
            // the last one 10,000 - 9,728 = 272.
            gl.glDrawElementsInstanced(GL_TRIANGLES, GLsizei(geometry.indices.size() / 2), GL_UNSIGNED_SHORT, nullptr,
                                       GLsizei(std::min(kArraySize, kCubeCount - first)));
        }
        gl.glFinish();
    }
    state.SetItemsProcessed(state.iterations() * kCubeCount);
    gl.glDeleteBuffers(3, buffers);
    gl.glDeleteVertexArrays(1, &vertexArray);
    gl.glDeleteProgram(program);
    // The calls above went past the device, so the state it remembers may no longer be that of
    // OpenGL.
    scene.window.device.InvalidateState();
}
BENCHMARK(DrawInstancesPlainGL)->Unit(benchmark::kMillisecond)->UseRealTime();
} // namespace
