#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Modules/AssetBundle/PatchAssetBundles.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"
#include "Tests/Support/GameData/AssetBundle.h"
#include "Tests/Support/GameData/Sprite.h"
#include "Tests/Support/GameData/Texture.h"
#include "Tests/Support/ToldStory.h"

#include <array>

namespace
{
constexpr int kPlaces = 4;

/// A bundle is closed and opened again while sprites from it are seen.
struct ShownAssetsTest : testing::Test, SpriteScene
{
    ShownAssetsTest()
    {
        GameData::AssetBundle cards("cards");
        const GameData::ObjectRef texture = cards.assets.Add(
            GameData::Texture2D({.name = "Face", .width = 1, .height = 1, .pixels = "\xFF\x80\x40\xFF"}));
        const GameData::ObjectRef sprite = cards.assets.Add(
            GameData::Sprite({.name = "Card", .texture = texture, .rect = {0, 0, 1, 1}, .pixelsToUnits = 2}));
        cards.AddAsset("assets/card.png", sprite, {texture});
        folder.Write("cards", cards.ToArchive().Bytes());
        InitializeAsyncUploadManager();
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
        dynamic_array<Object*> own; // shaders, say, which games have in a file
        Object::FindObjectsOfType(Object::GetClassType(), own, false);
        for (Object* object : own)
            object->SetHideFlags(kHideFlagDontUnload);
    }
    ~ShownAssetsTest() override
    {
        DestroyGameObjects();
        ModuleCallbacks::Get().cleanup.Invoke();
        CleanupAsyncUploadManager();
    }

    void Open()
    {
        auto* load = NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, "cards", uint64_t(0), 0u);
        bundle = load->LoadNow();
        load->Release();
    }
    void Close(bool destroysAssets)
    {
        UnloadAssetBundle(*std::exchange(bundle, nullptr), destroysAssets);
        for (Card& card : cards)
            if (std::exchange(card.isFromOpenBundle, false) && destroysAssets)
                card.isSeen = false;
    }

    Sprite* LoadCard() const
    {
        return dynamic_object_cast<Sprite>(
            Object::IDToPointer(bundle->GetPathRange("assets/card.png").begin()->second.asset.GetInstanceID()));
    }

    void Change(ToldStory& story)
    {
        Card& card = cards[size_t(story.Pick(kPlaces))];
        const int place = int(&card - cards.data());
        const bool flag = story.Toss();
        switch (story.Pick(6))
        {
        case 0:
            if (!bundle)
            {
                story.Tell("the bundle is opened");
                return Open();
            }
            story.Tell("the bundle is closed%s", flag ? ", and its assets go" : "");
            return Close(flag);
        case 1:
        case 2:
            if (!bundle)
                return;
            story.Tell("card %d is laid", place);
            card.renderer->SetSprite(LoadCard());
            card.isSeen = card.isFromOpenBundle = true;
            return;
        case 3:
            story.Tell("card %d is taken away", place);
            card.renderer->SetSprite(nullptr);
            card.isSeen = card.isFromOpenBundle = false;
            return;
        case 4:
            story.Tell("unused assets go");
            return UnloadUnusedAssets();
        default:
            story.Tell("a frame is seen");
            RenderFrame();
            if (bundle && flag)
            {
                story.Tell("the picture is unloaded, and a frame is seen");
                UnloadAsset(static_cast<Texture2D*>(LoadCard()->GetRenderData().texture));
                RenderFrame();
            }
        }
    }

    std::string FindDifference()
    {
        RenderFrame();
        for (int i = 0; i < kPlaces; ++i)
            if ((window.GetPixel(25 + 50 * i, 75)[1] == 128) != cards[size_t(i)].isSeen)
                return "card " + std::to_string(i) + (cards[size_t(i)].isSeen ? " is missing" : " is still there");
        return "";
    }

    struct Card
    {
        SpriteRenderer* renderer = nullptr;
        bool isSeen = false;
        bool isFromOpenBundle = false;
    };
    std::array<Card, kPlaces> cards;
    AssetBundle* bundle = nullptr;
};

TEST_F(ShownAssetsTest, StayWhileTheirBundleIsOpenedAgain)
{
    TellStories(
        {.count = 20, .length = 25},
        [this](ToldStory& story)
        {
            for (int i = 0; i < kPlaces; ++i)
            {
                GameObject& object = *CreateActiveGameObjectWithComponents("card", {"Transform", "SpriteRenderer"});
                object.GetTransform()->SetPosition({float(i) - 1.5F, 0, 0});
                cards[size_t(i)] = {object.GetComponent<SpriteRenderer>()};
            }
            std::string difference;
            while (story.NextStep() && difference.empty())
            {
                Change(story);
                difference = FindDifference();
            }
            for (Card& card : cards)
                DestroyObjectHighLevel(&card.renderer->GetGameObject());
            if (bundle)
                UnloadAssetBundle(*std::exchange(bundle, nullptr), true);
            return difference;
        });
}

/// Those of terrains have such values.
TEST_F(ShownAssetsTest, PatchesLeaveTheGamesOwnMaterialsAsTheyAre)
{
    Material& material = *Material::CreateMaterial(*GetShaderNameRegistry().FindShader("Sprites/Default"), 0);
    const FastPropertyName unknown("_Tide"); // to the shader
    material.SetFloat(unknown, 3);
    PatchAssetBundles({}, {});
    EXPECT_EQ(material.GetFloat(unknown), 3);
}
} // namespace
