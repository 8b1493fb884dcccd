/*
 * Gives tests a streamed texture whose pixel colour tells which mip level is in use, along with a
 * camera that can be moved near or far. The constructor writes the pixels to a file in the test
 * folder, and textures made by LoadTexture refer to that file by name and size. Show puts such a
 * texture on a cube at the origin, RunFrames drives uploads and the streaming manager until
 * loading ends, and Look renders a frame and reads one pixel back. Streaming itself is a global
 * quality setting, which tests turn on with SwitchOn.
 */
#pragma once

#include "GameData/Mesh.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Player/GraphicsUploads.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <thread>

inline constexpr char kPictureShader[] = R"(
#pragma shader Test/Picture
#pragma property _MainTex texture white
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 coord;
void main()
{
    coord = in_TEXCOORD0;
    gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(in_POSITION0, 1);
}
#pragma fragment
uniform sampler2D _MainTex;
in vec2 coord;
out vec4 color;
void main()
{
    color = texture(_MainTex, coord);
}
)";

/// A picture whose mip levels lie in a file, and a camera that may look at it: the largest is red, the next one green,
/// and all others are blue.
///
///     struct WallTest : testing::Test, StreamedPicture {};
///     ...
///     Texture2D& texture = LoadTexture();
///     Show(texture);
///     RunFrames();
///     EXPECT_EQ(manager.GetLoadedMipmapLevel(texture), 2);
struct StreamedPicture : RenderingSystem, TestScripts
{
    StreamedPicture()
    {
        // Levels lie one after another, largest first, as RGBA bytes. The strings need their
        // explicit length of 4, since they hold zero bytes that would otherwise end them.
        std::string pixels;
        for (int mip = 0; mip < 7; ++mip)
            for (int i = 0; i < (64 >> mip) * (64 >> mip); ++i)
                pixels += mip == 0   ? std::string("\xFF\0\0\xFF", 4)
                          : mip == 1 ? std::string("\0\xFF\0\xFF", 4)
                                     : std::string("\0\0\xFF\xFF", 4);
        folder.Write("wall.resource", pixels);
        InitializeAsyncUploadManager();
        Add<Camera>(eye);
    }
    ~StreamedPicture()
    {
        // Objects go while the upload manager still exists; it was started before the camera and
        // goes last.
        DestroySceneRootObjects();
        DestroyAllObjects();
        CleanupAsyncUploadManager();
    }

    static GameData::StoredObject StoredTexture()
    {
        // Four bytes for each pixel of the seven levels: 4096 + 1024 + 256 + 64 + 16 + 4 + 1 =
        // 5461. It must match what the constructor wrote.
        constexpr int kSize = 4 * 5461;
        GameData::StoredObject stored = GameData::Texture2D({.name = "Wall", .width = 64, .height = 64, .mipCount = 7});
        stored["m_CompleteImageSize"] = kSize;
        stored["m_StreamingMipmaps"] = true;
        stored["m_StreamData"]["size"] = kSize;
        stored["m_StreamData"]["path"] = "wall.resource";
        return stored;
    }
    Texture2D& LoadTexture()
    {
        // The same steps as a real load, in their order: read the stored fields, then the threaded
        // part, then the part for the main thread.
        Texture2D& texture = *MakeObject<Texture2D>();
        ReadStored(texture, StoredTexture());
        texture.AwakeFromLoadThreaded();
        texture.AwakeFromLoad(kAwakeFromFile);
        return texture;
    }
    static Material& Show(Texture2D& texture)
    {
        // Each call makes a material and a cube of its own, so two calls with one texture give two
        // independent users of it.
        Material& material = *Material::CreateMaterial(AddShader(GameData::ReadShaderSource(kPictureShader)), 0);
        material.SetTexture(FastPropertyName("_MainTex"), &texture);
        AddMeshObject(MakeMesh(GameData::CubeMesh()), material, Vector3f::kZero, Vector3f::kOne);
        return material;
    }
    static void SwitchOn(bool isOn = true) { GetQualitySettings().SetStreamingMipmapsActive(isOn); }

    /// Until nothing is under way.
    void RunFrames()
    {
        // At least six frames run even if nothing loads yet, because a change in the scene may
        // take some frames to start a load. The short sleep gives other threads time to read.
        for (int frame = 0; frame < 6 || manager.GetLoadingCount() > 0; ++frame)
        {
            UploadToGraphicsDevice();
            manager.Update();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    }
    OffscreenDevice::Pixel Look()
    {
        RenderFrame();
        // One pixel is enough, as a level has a single colour throughout.
        return window.GetPixel(32, 32);
    }

    TextureStreamingManager& manager = GetTextureStreamingManager();
    GameObject& eye = MakeGameObject("eye", {0, 0, -20});
};
