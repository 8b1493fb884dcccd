#pragma once

#include "GameData/ShaderSource.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Sprites/SpriteRenderer.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredAssets.h"

#include <string_view>

/// A camera looks at sprites. The window shows 4 by 3 units around the origin, 50 pixels each.
struct SpriteScene : RenderingSystem, TestScripts
{
    SpriteScene() : RenderingSystem(200, 150)
    {
        SetManagerPtrInContext(kTagManager, MakeObject<TagManager>());
        AddEngineShader("SpritesMask");
        GetGraphicsSettings().m_SpritesDefaultMaterial = Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);

        GameObject& object = *CreateActiveGameObjectWithComponents("camera", {"Transform", "Camera"});
        object.GetComponent<Transform>()->SetPosition({0, 0, -5});
        camera = object.GetComponent<Camera>();
        camera->SetOrthographic(true);
        camera->SetOrthographicSize(1.5F);
        camera->SetClearFlags(kCameraClearSolidColor);
        camera->SetBackgroundColor(ColorRGBAf(0.3F, 0.3F, 0.3F, 1));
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

    /// For a renderer alone.
    static SharedObjectRef<ShaderPropertySheet> MakePropertyBlock(const Vector4f& color, Texture2D* texture = nullptr)
    {
        SharedObjectRef<ShaderPropertySheet> block(NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader));
        block->Release();
        block->SetVector(FastPropertyName("_Color"), color);
        if (texture)
            block->SetTexture(FastPropertyName("_MainTex"), texture);
        block->ComputeHashes();
        return block;
    }

    /// Shows the further texture "_Glow" of sprites. Those without are black.
    static Material& MakeGlowMaterial()
    {
        Shader& shader = AddShader(GameData::ReadShaderSource(R"(#pragma shader Glow
#pragma property _Glow texture black
#pragma tag QUEUE Transparent
#pragma pass
#pragma state culling Off zWrite Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
uniform sampler2D _Glow;
out vec4 color;
void main() { color = vec4(texture(_Glow, vec2(0.5)).rgb, 1); }
)"));
        return *Material::CreateMaterial(shader, 0);
    }

    /// Each sprite is drawn by itself from now on, since it has a material of its own.
    static void SeparateSprites()
    {
        Shader& shader = *GetShaderNameRegistry().FindShader("Sprites/Default");
        for (SpriteRenderer* renderer : FindAllObjects<SpriteRenderer>())
            renderer->SetMaterial(Material::CreateMaterial(shader, 0)->GetInstanceID(), 0);
    }

    /// Shows a part in the upper right corner, 60 by 60 pixels.
    static void AddSmallCamera()
    {
        AddEngineShader("Clear"); // with which Metal clears a part
        auto& small = Add<Camera>(MakeGameObject("small camera", {kAside - 0.3F, kAside, -5}));
        small.SetOrthographic(true);
        small.SetOrthographicSize(0.6F);
        small.SetNormalizedViewportRect({0.7F, 0.6F, 0.3F, 0.4F});
        small.SetClearFlags(kCameraClearSolidColor);
        small.SetBackgroundColor({0, 0, 0.2F, 1});
        small.SetDepth(1);
    }
    /// Cameras stand a little aside: borders between texels would else lie in the middle of pixels, and be either.
    static constexpr float kAside = 0.0013F;
    void LookAway(bool looksAway) { camera->GetTransform().SetPosition({looksAway ? 50.0F : kAside, kAside, -5}); }

    Camera* camera;
};
