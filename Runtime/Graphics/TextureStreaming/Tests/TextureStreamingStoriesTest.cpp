#include "Runtime/Graphics/TextureStreaming/Tests/StreamedPicture.h"
#include "Tests/Support/ToldStory.h"

#include <sstream>

namespace
{
/// Three textures on three objects.
struct StreamingWorld
{
    static constexpr int kCount = 3;

    Texture2D* textures[kCount];
    Material* materials[kCount];
    MeshRenderer* renderers[kCount];

    void Show(int material, Texture2D* texture) const
    {
        materials[material]->SetTexture(FastPropertyName("_MainTex"), texture);
    }
};

struct TextureStreamingStoriesTest : testing::Test, StreamedPicture
{
    TextureStreamingStoriesTest()
    {
        SwitchOn();
        manager.SetDiscardUnusedMips(true);
        eye.GetTransform()->SetPosition({0, 0, -1});
    }

    StreamingWorld MakeWorld()
    {
        StreamingWorld world;
        for (int i = 0; i < StreamingWorld::kCount; ++i)
        {
            world.textures[i] = &LoadTexture();
            world.materials[i] = Material::CreateMaterial(shader, 0);
            world.Show(i, world.textures[i]);
            world.renderers[i] = &AddMeshObject(cube, *world.materials[i], {0, 0, 30}, Vector3f::kOne);
        }
        return world;
    }
    static void Destroy(const StreamingWorld& world)
    {
        for (int i = 0; i < StreamingWorld::kCount; ++i)
        {
            DestroyObjectHighLevel(&world.renderers[i]->GetGameObject());
            DestroyObjectHighLevel(world.materials[i]);
            DestroyObjectHighLevel(world.textures[i]);
        }
    }

    std::string GetLevels(const StreamingWorld& world)
    {
        RunFrames();
        std::ostringstream levels;
        for (const Texture2D* texture : world.textures)
            levels << ' ' << manager.GetLoadedMipmapLevel(*texture);
        return levels.str();
    }

    Shader& shader = AddShader(GameData::ReadShaderSource(kPictureShader));
    Mesh& cube = MakeMesh(GameData::CubeMesh());
};

void (*const kChanges[])(TextureStreamingStoriesTest& test, StreamingWorld& world, ToldStory& story) = {
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        const int object = story.Pick(StreamingWorld::kCount), distance = story.Pick({0, 0, 2, 30});
        story.Tell("object %d stands at %d", object, distance);
        world.renderers[object]->GetGameObject().GetComponent<Transform>()->SetPosition({0, 0, float(distance)});
    },
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        const int material = story.Pick(StreamingWorld::kCount), texture = story.Pick(StreamingWorld::kCount + 1);
        story.Tell("material %d shows texture %d", material, texture);
        world.Show(material, texture < StreamingWorld::kCount ? world.textures[texture] : nullptr);
    },
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        const int object = story.Pick(StreamingWorld::kCount), material = story.Pick(StreamingWorld::kCount);
        story.Tell("object %d has material %d", object, material);
        world.renderers[object]->SetMaterial(world.materials[material]->GetInstanceID(), 0);
    },
    [](TextureStreamingStoriesTest&, StreamingWorld& world, ToldStory& story)
    {
        const int object = story.Pick(StreamingWorld::kCount), texture = story.Pick(StreamingWorld::kCount);
        story.Tell("object %d shows texture %d, by a material of its own", object, texture);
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
        if (story.Toss())
            world.renderers[object]->SetEnabled(isOn);
        else
            world.renderers[object]->GetGameObject().SetActive(isOn);
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld& world, ToldStory& story)
    {
        const int texture = story.Pick(StreamingWorld::kCount);
        story.Tell("texture %d is another one", texture);
        DestroyObjectHighLevel(world.textures[texture]);
        world.textures[texture] = &test.LoadTexture();
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld& world, ToldStory& story)
    {
        const int texture = story.Pick(StreamingWorld::kCount), level = story.Pick(3);
        const bool isForAWhile = story.Toss();
        story.Tell("texture %d is asked for level %d%s", texture, level, isForAWhile ? ", for a while" : "");
        test.manager.SetRequestedMipmapLevel(*world.textures[texture], level);
        if (!isForAWhile)
            return;
        test.RunFrames();
        test.manager.ClearRequestedMipmapLevel(*world.textures[texture]);
    },
    [](TextureStreamingStoriesTest& test, StreamingWorld&, ToldStory& story)
    {
        story.Tell("frames");
        test.RunFrames();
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
                    const std::string levels = GetLevels(world);
                    for (MeshRenderer* renderer : world.renderers)
                        if (renderer->GetEnabled())
                        {
                            renderer->SetEnabled(false);
                            renderer->SetEnabled(true);
                        }
                    const std::string expected = GetLevels(world);
                    Destroy(world);
                    return levels == expected ? "" : "levels" + levels + ", after off and on" + expected;
                });
}
