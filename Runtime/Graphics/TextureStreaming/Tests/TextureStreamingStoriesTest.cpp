/*
 * Plays random stories of changes to a small scene and checks that streaming ends at the levels
 * the final scene needs, whatever came before. Each story makes a world of three textures,
 * materials and objects, applies steps picked from a table of changes, then restores the settings
 * that would hide a difference. The levels reached are compared with those found after each
 * enabled renderer was switched off and on, which makes the manager meet it afresh. Finally the
 * pixels are compared with the levels that the manager reports. The shader and the cube are shared
 * by all worlds, while the rest is destroyed after each story.
 */
#include "Runtime/Graphics/TextureStreaming/Tests/StreamedPicture.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/ToldStory.h"

#include <sstream>

namespace
{
/// Three textures on three objects.
struct StreamingWorld
{
    static constexpr int kCount = 3;

    // Plain pointers: whoever replaces an object has to store the new pointer here, and Destroy
    // ends their use.
    Texture2D* textures[kCount];
    Material* materials[kCount];
    MeshRenderer* renderers[kCount];

    void Show(int material, Texture2D* texture) const
    {
        // Changes the material in the scene, not the world itself, and so can be const. A null
        // texture is allowed.
        materials[material]->SetTexture(FastPropertyName("_MainTex"), texture);
    }
};

// In megabytes. The three textures take 3 * 21844 bytes, so the budget leaves nothing out.
constexpr float kEnough = 512;

struct TextureStreamingStoriesTest : testing::Test, StreamedPicture
{
    TextureStreamingStoriesTest()
    {
        SwitchOn();
        // Otherwise larger levels could stay just because there is room, and the result would
        // depend on the story rather than on its end.
        manager.SetDiscardUnusedMips(true);
        // One unit from the origin, where objects at 0 are seen from close by.
        eye.GetTransform()->SetPosition({0, 0, -1});
        GameData::SerializedFile file;
        // The three textures share the same pixels in one file, but are assets of their own.
        for (int i = 0; i < StreamingWorld::kCount; ++i)
            file.Add(StoredTexture());
        folder.Write("walls", file.Bytes());
    }
    // Objects in the file are numbered from 1. Taken from a file rather than made in memory, a
    // texture can be unloaded and come again.
    static Texture2D* GetTexture(int index) { return GetStoredAsset<Texture2D>("walls", index + 1); }

    StreamingWorld MakeWorld()
    {
        StreamingWorld world;
        for (int i = 0; i < StreamingWorld::kCount; ++i)
        {
            world.textures[i] = GetTexture(i);
            world.materials[i] = Material::CreateMaterial(shader, 0);
            world.Show(i, world.textures[i]);
            // Objects start far away, at 31 units from the camera.
            world.renderers[i] = &AddMeshObject(cube, *world.materials[i], {0, 0, 30}, Vector3f::kOne);
        }
        return world;
    }
    static void Destroy(const StreamingWorld& world)
    {
        for (int i = 0; i < StreamingWorld::kCount; ++i)
        {
            // Users go before what they use: objects, then materials, then textures. The cube and
            // the shader stay for the next world.
            DestroyObjectHighLevel(&world.renderers[i]->GetGameObject());
            DestroyObjectHighLevel(world.materials[i]);
            UnloadAsset(world.textures[i]);
        }
    }

    /// What is under way may still be so afterwards.
    void RunFrame()
    {
        // One step of RunFrames, without waiting for loads, so that the next change can hit a load
        // halfway.
        UploadToGraphicsDevice();
        manager.Update();
    }
    /// Each texture has the pixels of its level.
    std::string CompareColors(const StreamingWorld& world)
    {
        constexpr OffscreenDevice::Pixel kColors[] = {{255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}};
        std::string fault;
        // Nothing may stand between the camera and the cube added below.
        for (MeshRenderer* const renderer : world.renderers)
            renderer->SetEnabled(false);
        // The cube borrows material 0, whose texture is changed for each comparison. The scene is
        // no longer the one the story left, so this has to come after the levels were read.
        MeshRenderer& near = AddMeshObject(cube, *world.materials[0], Vector3f::kZero, Vector3f::kOne);
        for (int i = 0; i < StreamingWorld::kCount; ++i)
        {
            const int level = manager.GetLoadedMipmapLevel(*world.textures[i]);
            world.Show(0, world.textures[i]);
            // Level 2 and all smaller ones are blue, hence the clamp. The colour shows what the
            // device really has, not what the manager believes.
            if (Look() != kColors[std::clamp(level, 0, 2)])
                fault += "texture " + std::to_string(i) + " doesn't look like level " + std::to_string(level) + '\n';
        }
        DestroyObjectHighLevel(&near.GetGameObject());
        return fault;
    }
    std::string GetLevels(const StreamingWorld& world)
    {
        // Lets loads end first; a level read in between would depend on timing.
        RunFrames();
        std::ostringstream levels;
        for (const Texture2D* texture : world.textures)
            levels << ' ' << manager.GetLoadedMipmapLevel(*texture);
        return levels.str();
    }

    Shader& shader = AddShader(GameData::ReadShaderSource(kPictureShader));
    Mesh& cube = MakeMesh(GameData::CubeMesh());
};

// Each entry makes one change and tells it first, so that a story can be read as a list of steps.
// The functions capture nothing, as they must convert to plain pointers, and get what they need as
// arguments.
void (*const kChanges[])(TextureStreamingStoriesTest& test, StreamingWorld& world, ToldStory& story) = {
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        // Zero is there twice, so that objects stand close to the camera in half of the cases.
        const int object = story.Pick(StreamingWorld::kCount), distance = story.Pick({0, 0, 2, 30});
        story.Tell("object %d stands at %d", object, distance);
        world.renderers[object]->GetGameObject().GetComponent<Transform>()->SetPosition({0, 0, float(distance)});
    },
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        // One number more than there are textures: 3 stands for none.
        const int material = story.Pick(StreamingWorld::kCount), texture = story.Pick(StreamingWorld::kCount + 1);
        story.Tell("material %d shows texture %d", material, texture);
        world.Show(material, texture < StreamingWorld::kCount ? world.textures[texture] : nullptr);
    },
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        // Several objects may come to share a material, and a material may be left without an
        // object.
        const int object = story.Pick(StreamingWorld::kCount), material = story.Pick(StreamingWorld::kCount);
        story.Tell("object %d has material %d", object, material);
        world.renderers[object]->SetMaterial(world.materials[material]->GetInstanceID(), 0);
    },
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        const int object = story.Pick(StreamingWorld::kCount), texture = story.Pick(StreamingWorld::kCount);
        story.Tell("object %d shows texture %d, by a material of its own", object, texture);
        // From here on the object no longer follows its entry in world.materials, until another
        // step gives it one of those again.
        world.renderers[object]->GetAndAssignInstantiatedMaterial(0, true)->SetTexture(FastPropertyName("_MainTex"),
                                                                                       world.textures[texture]);
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld& world, ToldStory& story)
    {
        const int object = story.Pick(StreamingWorld::kCount);
        const bool isThere = story.Toss();
        story.Tell("object %d has %s mesh", object, isThere ? "its" : "no");
        world.renderers[object]->GetGameObject().GetComponent<MeshFilter>()->SetSharedMesh(
            isThere ? PPtr<Mesh>(&test.cube) : PPtr<Mesh>());
    },
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        const int object = story.Pick(StreamingWorld::kCount);
        const bool isOn = story.Toss();
        story.Tell("object %d is %s", object, isOn ? "on" : "off");
        // Two ways to the same effect: the renderer alone, or the whole object that carries it.
        if (story.Toss())
            world.renderers[object]->SetEnabled(isOn);
        else
            world.renderers[object]->GetGameObject().SetActive(isOn);
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld& world, ToldStory& story)
    {
        const int texture = story.Pick(StreamingWorld::kCount);
        story.Tell("texture %d is unloaded, and comes again", texture);
        UnloadAsset(world.textures[texture]);
        // The old pointer must not be used after the unload, so the world gets the new one.
        world.textures[texture] = test.GetTexture(texture);
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld& world, ToldStory& story)
    {
        const int texture = story.Pick(StreamingWorld::kCount), level = story.Pick(3);
        const bool isForAWhile = story.Toss();
        story.Tell("texture %d is asked for level %d%s", texture, level, isForAWhile ? ", for a while" : "");
        test.manager.SetRequestedMipmapLevel(*world.textures[texture], level);
        if (!isForAWhile)
            return;
        // Frames run before the request is withdrawn, so that it takes effect first. A request
        // that isn't withdrawn holds until the texture is unloaded.
        test.RunFrames();
        test.manager.ClearRequestedMipmapLevel(*world.textures[texture]);
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld&, ToldStory& story)
    {
        story.Tell("frames");
        test.RunFrames();
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld&, ToldStory& story)
    {
        story.Tell("a frame");
        test.RunFrame();
    },
    [](TextureStreamingStoriesTest&, StreamingWorld&, ToldStory& story)
    {
        const bool isOn = story.Toss();
        story.Tell("streaming is %s", isOn ? "on" : "off");
        StreamedPicture::SwitchOn(isOn);
    },
    [](TextureStreamingStoriesTest&, StreamingWorld&, ToldStory& story)
    {
        // A whole texture takes 21844 bytes: 0.01 MB is too little for one of them, 0.03 MB for
        // two.
        const float budget = story.Pick({0.01F, 0.03F, kEnough});
        story.Tell("there is room for %g MB", budget);
        GetQualitySettings().SetStreamingMipmapsMemoryBudget(budget);
    },
    [](TextureStreamingStoriesTest&, StreamingWorld&, ToldStory& story)
    {
        // Stays in force for both comparisons at the end of the story, and is reset only after
        // them.
        const int limit = story.Pick(3);
        story.Tell("the settings leave out %d levels", limit);
        GetQualitySettings().SetGlobalTextureMipmapLimit(limit);
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld&, ToldStory& story)
    {
        const bool isForced = story.Toss();
        story.Tell("everything is loaded: %d", isForced);
        test.manager.SetForceLoadAll(isForced);
    },
};
} // namespace

/// However it came about, textures have the levels that the scene needs now.
TEST_F(TextureStreamingStoriesTest, LevelsFollowWhatIsSeen)
{
    TellStories({.count = 50, .length = 12},
                [&](ToldStory& story) -> std::string
                {
                    StreamingWorld world = MakeWorld();
                    while (story.NextStep())
                        story.Pick(kChanges)(*this, world, story);
                    // Streaming off, a small budget or forced loading would decide the levels
                    // instead of the scene, so they are undone before comparing.
                    SwitchOn();
                    GetQualitySettings().SetStreamingMipmapsMemoryBudget(kEnough);
                    manager.SetForceLoadAll(false);
                    const std::string levels = GetLevels(world);
                    // Renderers that the story switched off stay off; switching them on would make
                    // a different scene with other needs.
                    for (MeshRenderer* renderer : world.renderers)
                        if (renderer->GetEnabled())
                        {
                            renderer->SetEnabled(false);
                            renderer->SetEnabled(true);
                        }
                    // If a change had been missed on the way, the manager would find it now, and
                    // the levels would differ from the first ones.
                    const std::string expected = GetLevels(world);
                    const std::string fault = CompareColors(world);
                    Destroy(world);
                    // The setting is global and would reach into the next story.
                    GetQualitySettings().SetGlobalTextureMipmapLimit(0);
                    // The text is empty if both levels and colours are right. Otherwise it says
                    // what differs.
                    return levels == expected ? fault : "levels" + levels + ", after off and on" + expected;
                });
}
