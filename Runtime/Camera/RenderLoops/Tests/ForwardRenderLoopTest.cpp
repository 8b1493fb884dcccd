#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"

#include "Platform/macOS/ScreenManager.h"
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
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/ColorSpace.h"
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
        SetScreenManager(&screen);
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
        SetScreenManager(nullptr);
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

    void AddLight(LightType type, const Vector3f& position, const ColorRGBAf& color)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("light", {"Transform", "Light"});
        object.GetComponent<Transform>()->SetPositionAndRotation(position, EulerToQuaternion({0.9F, 0.5F, 0}));
        Light& light = *object.GetComponent<Light>();
        light.SetType(type);
        light.SetRange(3);
        light.SetColor({LinearToGammaSpace(color.r), LinearToGammaSpace(color.g), LinearToGammaSpace(color.b), 1});
    }

    /// What the camera sees from (0, 1, -4).
    void Render()
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("camera", {"Transform", "Camera"});
        object.GetComponent<Transform>()->SetPositionAndRotation({0, 1, -4}, EulerToQuaternion({0.2F, 0, 0}));
        Camera& camera = *object.GetComponent<Camera>();
        camera.SetFov(40);

        CullResults cull;
        camera.Cull({.options = kCullShadows}, cull, false);
        SharedRendererScene& scene = cull.GetOrCreateSharedRendererScene();
        auto* const context = NewWithLabel<RenderLoopContext>(kMemTempJobAlloc, kMemTempJobAlloc, camera, scene);
        context->SetupCameraData(false);
        context->CollectObjects({});
        offscreen.device.SetProjectionMatrix(camera.GetProjectionMatrix());
        RunForwardRenderLoop(*context, context->m_OpaqueObjects, {.isOpaque = true});
        RunForwardRenderLoop(*context, context->m_TransparentObjects, {.isOpaque = false});
        context->Release();
    }

    struct Screen : ScreenManager
    {
        Screen() { SetSize(160, 120, kWindowed); }
    } screen;
    OffscreenDevice offscreen{160, 120};
    Shader& m_Shader = *MakeObject<Shader>();
    Mesh& m_Cube = *MakeObject<Mesh>();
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
