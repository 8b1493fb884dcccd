#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/BatchRendererGroups.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;
using namespace QuarnEngine::Rendering;

namespace
{
constexpr int32_t kColumns = 25, kRows = 18, kCount = kColumns * kRows; // more than one draw can take
BatchRendererGroup* s_Group;
GraphicsBuffer* s_Buffer;
uint32_t s_Mesh, s_Material, s_Batch;
int32_t s_Views;
uint32_t s_CameraLayers;

/// All instances but every third.
void Cull(BatchRendererGroup*, BatchCullingContext& context)
{
    ++s_Views;
    Expect(context.splitCount == 1 && context.planeCount >= 5 && context.output);
    constexpr uint32_t kCamera = 1;
    if (context.viewType == kCamera)
        s_CameraLayers = context.layerMask;
    Expect(context.layerMask == s_CameraLayers && context.sceneCullingMask != 0); // also for shadows
    BatchCullingOutput& output = *context.output;
    output.visibleInstances = output.Allocate<int32_t>(kCount);
    for (int32_t i = 0, hidden = kCount; i < kCount; ++i)
        output.visibleInstances[i % 3 != 0 ? output.visibleInstanceCount++ : --hidden] = i;
    output.commands = output.Allocate<BatchDrawCommand>(3);
    output.commandCount = 3;
    output.commands[0] = {.instanceCount = output.visibleInstanceCount,
                          .batch = s_Batch,
                          .material = s_Material,
                          .mesh = s_Mesh,
                          .splitMask = 1};
    output.commands[1] = output.commands[0];
    output.commands[1].batch = 77; // there is none
    output.commands[2] = output.commands[0];
    output.commands[2].firstInstance = 1; // so that the last lies behind the visible ones
    output.commands[2].instanceCount = kCount - 1;
    output.ranges = output.Allocate<BatchDrawRange>(1);
    output.rangeCount = 1;
    output.ranges[0] = {.commandCount = 99, .renderingLayerMask = 1, .shadowCastingMode = 1};
}

/// A wall of the cubes that a game object shows.
void Make()
{
    GameObject* const cube = GameObject::Find("cube");
    s_Group = New<BatchRendererGroup>();
    s_Group->onPerformCulling = &Cull;
    s_Group->SetGlobalBounds({{0, 0, 0}, {10, 10, 10}});
    s_Mesh = s_Group->Register(cube->GetComponent<MeshFilter>()->GetSharedMesh());
    s_Material = s_Group->Register(cube->GetComponent<MeshRenderer>()->GetSharedMaterial());
    Expect(s_Mesh == 1 && s_Material == 1);

    constexpr int32_t kWindowSize = 16384;
    auto* const data = Array<Vector4>::New(kWindowSize / int32_t(sizeof(Vector4)));
    for (int32_t i = 0; i < kCount; ++i)
        (*data)[i] = {float(i % kColumns) * 0.16F - 1.92F, float(i / kColumns) * 0.16F - 1.36F, 0, 0.1F};
    constexpr int32_t kFirstColor = 512;
    for (int32_t i = 0; i < kCount; ++i)
        (*data)[kFirstColor + i] = {float(i % kColumns) / kColumns, float(i / kColumns) / kRows, 0.5F, 1};
    const bool isRaw = BatchRendererGroup::TakesRawBuffers();
    s_Buffer = New<GraphicsBuffer>(isRaw ? GraphicsBuffer::kRaw : GraphicsBuffer::kConstant, data->Length(),
                                   int32_t(sizeof(Vector4)));
    s_Buffer->SetData(data);
    const MetadataValue metadata[] = {{Shader::PropertyToID("_InstanceColor"), kFirstColor},
                                      {Shader::PropertyToID("_Place"), 0}};
    s_Batch = s_Group->AddBatch(metadata, 2, s_Buffer->GetHandle(), 0, isRaw ? 0 : kWindowSize);
    Expect(s_Batch == 1);
}

void Remove()
{
    Expect(s_Views > 0);
    s_Group->Dispose();
    s_Buffer->Dispose();
}

/// Shows the instances for a while.
struct InstanceShow : MonoBehaviour
{
    void Update()
    {
        if (++m_Frame == 10)
            Make();
        if (m_Frame == 18)
            Remove();
    }

    int32_t m_Frame = 0;
};
const auto s_InstanceShow = Class<InstanceShow, MonoBehaviour>("Game.InstanceShow");

const auto s_TestInstances =
    Class<void, System::Object>("Game.TestInstances").StaticMethod("Make", &Make).StaticMethod("Remove", &Remove);
} // namespace
