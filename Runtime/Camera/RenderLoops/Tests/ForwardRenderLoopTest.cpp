#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"

#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/ReplacementShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/GameData/Mesh.h"
#include "Tests/Support/GameData/Shader.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
/// Diffuse light: the main light and what comes from everywhere, then every further light.
GameData::StoredObject MakeLitShader()
{
    const std::string vertex = R"(#ifdef VERTEX
#version 150
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
out vec3 place, n;
void main()
{
    place = (quarn_ObjectToWorld * vec4(in_POSITION0, 1)).xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    n = mat3(quarn_ObjectToWorld) * in_NORMAL0;
}
#endif
#ifdef FRAGMENT
#version 150
uniform vec4 _Color, _WorldSpaceLightPos0, _LightColor0, quarn_SHAr, quarn_SHAg, quarn_SHAb;
uniform mat4 quarn_WorldToLight;
in vec3 place, n;
out vec4 color;
)";
    const std::string base = vertex + R"(void main()
{
    vec3 around = vec3(quarn_SHAr.w, quarn_SHAg.w, quarn_SHAb.w);
    color = _Color * vec4(around + _LightColor0.rgb * max(dot(normalize(n), _WorldSpaceLightPos0.xyz), 0), 1);
}
#endif
)";
    const std::string add = vertex + R"(void main()
{
    vec3 toLight = _WorldSpaceLightPos0.xyz - place;
    float falloff = max(1 - length((quarn_WorldToLight * vec4(place, 1)).xyz), 0);
    color = vec4(_Color.rgb * _LightColor0.rgb * falloff * max(dot(normalize(n), normalize(toLight)), 0), 0);
}
#endif
)";
    return GameData::Shader(
        {.name = "Lit",
         .properties = {{.name = "_Color", .kind = GameData::ShaderProperty::Color, .value = {1, 1, 1, 1}}},
         .passes = {{.name = "Base",
                     .tags = {{"LIGHTMODE", "ForwardBase"}},
                     .state = {{"srcBlend", {5}}, {"destBlend", {10}}, {"destBlendAlpha", {10}}},
                     .variants = {{{}, base}}},
                    {.name = "Add",
                     .tags = {{"LIGHTMODE", "ForwardAdd"}},
                     .state = {{"srcBlend", {1}}, {"destBlend", {1}}, {"destBlendAlpha", {1}}, {"zWrite", {0}}},
                     .variants = {{{}, add}}}}});
}

struct ForwardRenderLoopTest : testing::Test, JobThreads, GameObjectSystem
{
    ForwardRenderLoopTest()
    {
        InitializeBuiltinTextures();
        SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
        auto* const quality = MakeObject<QualitySettings>();
        quality->Reset();
        SetManagerPtrInContext(kQualitySettings, quality);
        TypeRegistry::CallPostInitializeClass();
        ReadStored(m_Shader, MakeLitShader());
        m_Shader.AwakeFromLoadThreaded();
        m_Shader.AwakeFromLoad(kAwakeFromFile);
        ReadStored(m_Cube, GameData::Mesh(GameData::CubeMesh()));
        m_Cube.AwakeFromLoad(kAwakeFromFile);
    }
    ~ForwardRenderLoopTest() override
    {
        DestroyAllObjects();
        SetManagerPtrInContext(kGraphicsSettings, nullptr);
        SetManagerPtrInContext(kQualitySettings, nullptr);
        Shader::ReleaseErrorRuntimeShader();
        ResetBuiltinTextures();
    }

    Material& AddCube(const Vector3f& position, const ColorRGBAf& color, int32_t queue = -1)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("cube", {"Transform", "MeshFilter", "MeshRenderer"});
        object.GetComponent<Transform>()->SetPositionAndRotation(position, EulerToQuaternion({0, 0.5F, 0}));
        object.GetComponent<MeshFilter>()->SetSharedMesh(&m_Cube);
        Material& material = *Material::CreateMaterial(m_Shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        material.SetCustomRenderQueue(queue);
        object.GetComponent<MeshRenderer>()->SetMaterial(material.GetInstanceID(), 0);
        return material;
    }

    /// The first directional light is the main one.
    void AddLight(LightType type, const Vector3f& position, const ColorRGBAf& color)
    {
        auto* const data = NewWithLabel<SharedLightData>(kMemRenderer, kMemRenderer);
        data->m_Type = type;
        data->m_Range = 3;
        data->finalColor = color;
        data->localToWorld.SetTRS(position, EulerToQuaternion({0.9F, 0.5F, 0}), Vector3f::kOne);
        Matrix4x4f::Invert3DAffine(data->localToWorld, data->worldToLocal);
        ActiveLight& light = m_Lights.lights.emplace_back();
        light.lightData = SharedObjectRef<const SharedLightData>(data);
        light.type = type;
        light.isVisible = true;
        data->Release();
        m_Lights.hasMainLight |= type == kLightDirectional;
    }

    /// What the camera sees from (0, 1, -4).
    void Render()
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("camera", {"Transform", "Camera"});
        object.GetComponent<Transform>()->SetPositionAndRotation({0, 1, -4}, EulerToQuaternion({0.2F, 0, 0}));
        Camera& camera = *object.GetComponent<Camera>();
        camera.SetFov(40);

        GetRendererUpdateManager().UpdateAll(GetRendererScene());
        CullResults cull;
        cull.parameters.sceneNodeLists = {GetRendererScene().GetStaticNodes(), GetRendererScene().GetDynamicNodes()};
        cull.AllocateVisibleLists();
        SceneCulling(cull);
        SharedRendererScene& scene = cull.GetOrCreateSharedRendererScene();
        scene.activeLights = m_Lights;
        PerObjectList<PerObjectLight>& lists = scene.lightsOfNodes;
        for (uint32_t node = 0; node < scene.renderNodes.GetNodeCount(); ++node)
        {
            lists.offsets.push_back(uint32_t(lists.entries.size()));
            for (uint32_t light = 0; light < m_Lights.lights.size(); ++light)
                lists.entries.push_back({light, 1.0F / float(light + 1)});
        }
        lists.offsets.push_back(uint32_t(lists.entries.size()));

        auto* const context = NewWithLabel<RenderLoopContext>(kMemTempJobAlloc, kMemTempJobAlloc, camera, scene);
        context->SetupCameraData(false);
        context->CollectObjects({});
        offscreen.device.SetProjectionMatrix(camera.GetProjectionMatrix());
        RunForwardRenderLoop(*context, context->m_OpaqueObjects, {.isOpaque = true});
        RunForwardRenderLoop(*context, context->m_TransparentObjects, {.isOpaque = false});
        context->Release();
    }

    OffscreenDevice offscreen{160, 120};
    Shader& m_Shader = *MakeObject<Shader>();
    Mesh& m_Cube = *MakeObject<Mesh>();
    ActiveLights m_Lights;
};

TEST_F(ForwardRenderLoopTest, LightsAddToEachOther)
{
    AddCube({-1, 0, 0}, {1, 1, 1, 1});
    AddCube({0.3F, 0, 1}, {1, 0.4F, 0.4F, 1});
    AddCube({0.8F, 0, -0.8F}, {0.2F, 0.5F, 1, 0.5F}, 3000); // glass, before the red one
    AddLight(kLightDirectional, Vector3f::kZero, {0.7F, 0.7F, 0.7F, 1});
    AddLight(kLightPoint, {-0.2F, 1, -1}, {0.9F, 0.8F, 0, 1});
    Render();
    EXPECT_TRUE(offscreen.Shows("ThreeCubes"));

    // By way of a texture it looks the same.
    auto& texture = *CreateEngineObject<RenderTexture>();
    texture.SetWidth(offscreen.width);
    texture.SetHeight(offscreen.height);
    RenderTexture::SetActive(&texture, 0, -1, 0, 0);
    offscreen.device.Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0);
    Render();
    offscreen.Activate();
    offscreen.device.Clear(kGfxClearAll, {1, 1, 1, 1}, 1, 0);
    EXPECT_FALSE(offscreen.Shows("ThreeCubes"));
    ShowTexture(texture);
    EXPECT_TRUE(offscreen.Shows("ThreeCubes"));
}
} // namespace
