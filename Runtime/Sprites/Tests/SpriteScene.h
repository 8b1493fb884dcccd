#pragma once

#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderLoops/ForwardRenderLoop.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/ReplacementShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Runtime/Sprites/SpriteRendererGroup.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameData/ShaderSource.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <string_view>

/// A camera looks at sprites. The image shows 4 by 3 units around the origin, 50 pixels each.
struct SpriteScene : JobThreads, ScriptingSystem
{
    SpriteScene()
    {
        InitializeBuiltinTextures();
        SetManagerPtrInContext(kGraphicsSettings, &graphics);
        auto* const quality = MakeObject<QualitySettings>();
        quality->Reset();
        SetManagerPtrInContext(kQualitySettings, quality);
        SetManagerPtrInContext(kTagManager, &tags);
        SetManagerPtrInContext(kShaderNameRegistry, &shaders);
        shaders.AddShader(&LoadShader("SpritesMask.shader"), "Sprites/Mask");
        TypeRegistry::CallPostInitializeClass();
        graphics.m_SpritesDefaultMaterial = Material::CreateMaterial(LoadShader("SpritesDefault.shader"), 0);
    }
    ~SpriteScene()
    {
        DestroyAllObjects();
        for (const ManagerSlot manager : {kGraphicsSettings, kQualitySettings, kTagManager, kShaderNameRegistry})
            SetManagerPtrInContext(manager, nullptr);
        Shader::ReleaseErrorRuntimeShader();
        ResetBuiltinTextures();
    }

    /// One of those that the engine brings to every game.
    static Shader& LoadShader(const char* file)
    {
        const auto folder = std::filesystem::path(TEST_BUILD_FOLDER) / "../../Resources/Shaders";
        Shader& shader = *MakeObject<Shader>();
        ReadStored(shader, GameData::Shader(GameData::ReadShaderFile(folder / file)));
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        return shader;
    }

    /// Rows from the top, a letter for each pixel: r, g, b, w, k, or a blank for nothing.
    static Texture2D& AddTexture(int width, std::string_view pixels)
    {
        const int height = int(pixels.size()) / width;
        dynamic_array<ColorRGBA32> colors;
        for (int y = height - 1; y >= 0; --y)
            for (int x = 0; x < width; ++x)
            {
                const char letter = pixels[size_t(y * width + x)];
                const auto light = [&](char own) { return uint8_t(letter == own || letter == 'w' ? 255 : 0); };
                colors.emplace_back(light('r'), light('g'), light('b'), letter == ' ' ? 0 : 255);
            }
        Texture2D& texture = *Texture2D::Create();
        texture.InitTexture(width, height, kTextureFormatRGBA32);
        texture.SetFilterMode(kTexFilterPoint);
        texture.SetAllPixels32(0, colors.data(), colors.size());
        texture.Apply();
        return texture;
    }

    static Sprite& AddSprite(const SpriteDescription& description)
    {
        auto* sprite = CreateEngineObject<Sprite>();
        sprite->Initialize(description);
        return *sprite;
    }

    static SpriteRenderer& Show(Sprite& sprite, const Vector2f& position, int16_t order = 0)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("sprite", {"Transform", "SpriteRenderer"});
        object.GetComponent<Transform>()->SetPosition(Vector3f(position.x, position.y, 0));
        SpriteRenderer& renderer = *object.GetComponent<SpriteRenderer>();
        renderer.SetSprite(&sprite);
        renderer.SetSortingOrder(order);
        return renderer;
    }

    void Render(bool inBatches = true)
    {
        offscreen.device.Clear(kGfxClearAll, {0.3F, 0.3F, 0.3F, 1}, 1, 0);
        GameObject& object = *CreateActiveGameObjectWithComponents("camera", {"Transform", "Camera"});
        object.GetComponent<Transform>()->SetPosition({0, 0, -5});
        Camera& camera = *object.GetComponent<Camera>();
        camera.SetOrthographic(true);
        camera.SetOrthographicSize(1.5F);
        camera.SetAspect(4.0F / 3);

        GetRendererUpdateManager().UpdateAll(GetRendererScene());
        CullResults cull;
        cull.parameters.sceneNodeLists = {GetRendererScene().GetStaticNodes(), GetRendererScene().GetDynamicNodes(),
                                          SpriteRendererGroup::GetNodes()};
        cull.AllocateVisibleLists();
        SceneCulling(cull);
        SharedRendererScene& scene = cull.GetOrCreateSharedRendererScene();
        scene.lightsOfNodes.offsets.resize(scene.renderNodes.GetNodeCount() + 1);
        auto* const context = NewWithLabel<RenderLoopContext>(kMemTempJobAlloc, kMemTempJobAlloc, camera, scene);
        context->SetupCameraData(false);
        context->CollectObjects({});
        offscreen.device.SetProjectionMatrix(camera.GetProjectionMatrix());
        RunForwardRenderLoop(*context, context->m_OpaqueObjects, {.isOpaque = true, .batchesDynamically = inBatches});
        RunForwardRenderLoop(*context, context->m_TransparentObjects,
                             {.isOpaque = false, .batchesDynamically = inBatches});
        context->Release();
    }

    OffscreenDevice offscreen{200, 150};
    GraphicsSettings& graphics = *MakeObject<GraphicsSettings>();
    TagManager& tags = *MakeObject<TagManager>();
    ShaderNameRegistry& shaders = *MakeObject<ShaderNameRegistry>();
    CapturedLog log;
};
