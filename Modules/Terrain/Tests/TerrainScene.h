/*
 * Builds a small world for terrain tests, with a window to render into, a sun, a camera before a
 * magenta background, and makers for grounds, layers and terrains. MakeGround turns a height
 * function into terrain data, AddTerrain puts such data on a new object with the scene's material,
 * and Look aims the camera. After that a frame can be rendered and its picture compared, as
 * ExpectEffectsToKnowAll does with two ways of reading depth.
 */
#pragma once

#include "GameData/ShaderSource.h"
#include "GameData/Terrain.h"
#include "Modules/Terrain/Manager/TerrainManager.h"
#include "Modules/Terrain/Splats/TerrainLayer.h"
#include "Modules/Terrain/Terrain.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ShowTexture.h"

#include <functional>

/// Terrains before a camera, in the light of the sun. What is not there is magenta.
///
///     Terrain& terrain = AddTerrain(MakeGround(65, {64, 20, 64}, [](float x, float z) { return x; }));
///     PaintLayers(terrain, {grass, rock});
///     RenderFrame();
struct TerrainScene : RenderingSystem, TestScripts
{
    using Height = std::function<float(float x, float z)>;

    TerrainScene(int width, int height) : RenderingSystem(width, height)
    {
        // The interface is one global pointer, which the destructor sets back to null. Of two
        // scenes alive at once, the first to end would take it from the other.
        SetTerrainModuleInterface(&TerrainManager::Get());
        for (const char* shader : {"TerrainBase", "TerrainBaseGen", "TerrainNormalmap"})
            AddEngineShader(shader);
        // Derived from the source of TerrainStandard when the first scene is made. Being static,
        // it is kept for the rest of the run, and later scenes add the same stored object.
        static const GameData::StoredObject s_AddPass =
            GameData::Shader(GameData::TerrainAddPassShader(ReadEngineShader("TerrainStandard")));
        AddShader(s_AddPass);
        material = Material::CreateMaterial(AddEngineShader("TerrainStandard"), 0);

        GetRenderSettings().SetAmbientSkyColor({0.3F, 0.3F, 0.4F, 1});
        sun.SetType(kLightDirectional);
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor({1, 0, 1, 1});
        camera.SetFar(500);
        GetGraphicsSettings().m_DepthNormals.m_Shader = &AddEngineShader("DepthNormals");
    }
    ~TerrainScene() { SetTerrainModuleInterface(nullptr); }

    template <class Component>
    static Component& Add(const Vector3f& position, const Vector3f& angles)
    {
        GameObject& object =
            *CreateActiveGameObjectWithComponents("object", {"Transform", Component::GetClassType().className});
        object.GetComponent<Transform>()->SetPositionAndRotation(position, EulerToQuaternion(angles));
        return *object.GetComponent<Component>();
    }
    void Look(const Vector3f& from, const Vector3f& angles)
    {
        camera.GetTransform().SetPositionAndRotation(from, EulerToQuaternion(angles));
    }

    /// The heights go from 0 to 1, at places in samples.
    static TerrainData& MakeGround(int32_t resolution, const Vector3f& size, const Height& getHeight)
    {
        auto& data = *CreateEngineObject<TerrainData>();
        data.GetHeightmap().SetResolution(resolution);
        data.GetHeightmap().SetSize(size);
        std::vector<float> heights;
        // Rows of z, with x running fastest: at resolution 65 the sample at x 3, z 2 is number 2 *
        // 65 + 3 = 133.
        for (int32_t z = 0; z < resolution; ++z)
            for (int32_t x = 0; x < resolution; ++x)
                heights.push_back(getHeight(float(x), float(z)));
        data.GetHeightmap().SetHeights({0, 0, resolution, resolution}, heights.data(), false);
        return data;
    }
    Terrain& AddTerrain(TerrainData& data, const Vector3f& position = Vector3f::kZero)
    {
        Terrain& terrain = Add<Terrain>(position, Vector3f::kZero);
        terrain.SetMaterialTemplate(material);
        terrain.SetTerrainData(&data);
        return terrain;
    }

    /// Effects that read how surfaces are turned must see each as far away as those that read depth alone.
    void ExpectEffectsToKnowAll()
    {
        camera.SetDepthTextureMode(kDepthTextureDepth | kDepthTextureDepthNormals);
        // With near at 1 and far at 500, the first formula below is 1 / (500 - 499 * r). A stored
        // 0 gives 1 / 500, the near plane, and a stored 1 gives 1, the far plane. Other planes
        // need other numbers there.
        camera.SetNear(1);
        const auto getDepth = [](const char* texture, const std::string& depth)
        {
            RenderFrame();
            // The factor 8 spreads the near distances over more shades; what lies beyond 500 / 8 =
            // 62.5 units comes out as 1 or more.
            ShowTexture(*GetGlobalShaderProperties().sheet.GetTexture(FastPropertyName(texture)), "sampler2D",
                        "vec4(vec3(8 * " + depth + "), 1)");
        };
        getDepth("_CameraDepthTexture", "1 / (500 + texture(_MainTex, uv).r * (1 - 500))");
        const Picture depths = window.GetPicture();
        // Here the depth is split over two channels, the coarse part in z and the fine part in w,
        // in steps of 1 / 255. Their sum is already a share of the far distance, like the result
        // of the first formula.
        getDepth("_CameraDepthNormalsTexture", "(texture(_MainTex, uv).z + texture(_MainTex, uv).w / 255)");
        EXPECT_TRUE(depths.LooksLike(window.GetPicture()));
    }

    /// Squares of two shades.
    static TerrainLayer* MakeLayer(const ColorRGBAf& color, float tileSize)
    {
        auto* texture = Texture2D::Create();
        texture->InitTextureFromGraphicsFormat(2, 2, kFormatRGBA8_UNorm);
        const ColorRGBAf dark(color.r * 0.8F, color.g * 0.8F, color.b * 0.8F, 1);
        // Row by row, so equal shades lie on the diagonals.
        const ColorRGBAf squares[] = {color, dark, dark, color};
        texture->SetPixels({0, 0, 2, 2}, 4, squares, 0);
        texture->SetFilterMode(kTexFilterPoint);
        texture->Apply();
        auto* layer = CreateEngineObject<TerrainLayer>();
        layer->m_DiffuseTexture = texture;
        layer->m_TileSize = {tileSize, tileSize};
        return layer;
    }

    Material* material;
    // Initialised after the bases and before the constructor's body, so the body can already set
    // up the light and the camera.
    Light& sun = Add<Light>({0, 100, 0}, {0.7F, 0.8F, 0});
    Camera& camera = Add<Camera>(Vector3f::kZero, Vector3f::kZero);
};
