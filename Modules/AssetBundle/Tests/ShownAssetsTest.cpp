#include "GameData/AssetBundle.h"
#include "GameData/Sprite.h"
#include "GameData/Texture.h"
#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Modules/AssetBundle/PatchAssetBundles.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"
#include "Tests/Support/ToldStory.h"

#include <array>
#include <functional>

namespace
{
constexpr int kPlaces = 4;

/// Ends after the device, whose render thread waits for them.
struct Uploads
{
    ~Uploads() { CleanupAsyncUploadManager(); }
};

/// A bundle is closed and opened again while sprites from it are seen.
struct ShownAssetsTest : testing::Test, Uploads, SpriteScene
{
    enum Look
    {
        kUnseen,
        kSeen,
        kUnknown ///< somebody has lost the picture, or never had it
    };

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
        for (Object* object : FindAllObjects<Object>()) // shaders, say, which games have in a file
            object->SetHideFlags(kHideFlagDontUnload);
    }
    ~ShownAssetsTest() override
    {
        DestroyGameObjects();
        ModuleCallbacks::Get().cleanup.Invoke();
    }

    static AssetBundle* OpenFile(const char* name)
    {
        auto* load = NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, name, uint64_t(0), 0u);
        AssetBundle* opened = load->LoadNow();
        load->Release();
        return opened;
    }
    void Close(bool destroysAssets)
    {
        UnloadAssetBundle(*std::exchange(bundle, nullptr), destroysAssets);
        for (Card& card : cards)
            if (std::exchange(card.isFromOpenBundle, false) && destroysAssets)
                card.look = kUnseen;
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
                bundle = OpenFile("cards");
                return;
            }
            story.Tell("the bundle is closed%s", flag ? ", and its assets go" : "");
            return Close(flag);
        case 1:
        case 2:
            if (!bundle)
                return;
            story.Tell("card %d is laid", place);
            card.Show(LoadCard(), kSeen);
            return;
        case 3:
            story.Tell("card %d is taken away", place);
            card.Show(nullptr, kUnseen);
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
        {
            const Look look = cards[size_t(i)].look;
            const bool isSeen = window.GetPixel(25 + 50 * i, 75)[1] == 128;
            if (look != kUnknown && isSeen != (look == kSeen))
                return "card " + std::to_string(i) + (isSeen ? " is still there" : " is missing");
        }
        return "";
    }

    /// After each change, the cards look as they should.
    std::string ChangeCards(ToldStory& story, const std::function<void()>& change)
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
            change();
            difference = FindDifference();
        }
        for (Card& card : cards)
            DestroyObjectHighLevel(&card.renderer->GetGameObject());
        if (bundle)
            UnloadAssetBundle(*std::exchange(bundle, nullptr), kDestroyLoadedObjects);
        return difference;
    }

    struct Card
    {
        void Show(Sprite* sprite, Look itsLook)
        {
            renderer->SetSprite(sprite);
            look = itsLook;
            isFromOpenBundle = sprite != nullptr;
        }

        SpriteRenderer* renderer = nullptr;
        Look look = kUnseen;
        bool isFromOpenBundle = false;
    };
    std::array<Card, kPlaces> cards;
    AssetBundle* bundle = nullptr;
};

TEST_F(ShownAssetsTest, StayWhileTheirBundleIsOpenedAgain)
{
    TellStories({.count = 20, .length = 25},
                [this](ToldStory& story) { return ChangeCards(story, [&] { Change(story); }); });
}

/// Sprites from one bundle have their picture in another one.
struct SharedPicturesTest : ShownAssetsTest
{
    SharedPicturesTest()
    {
        GameData::AssetBundle faces("faces"), decks("decks");
        const GameData::ObjectRef texture = faces.assets.Add(
            GameData::Texture2D({.name = "Face", .width = 1, .height = 1, .pixels = "\xFF\x80\x40\xFF"}));
        faces.AddAsset("assets/face.png", texture);
        const GameData::ObjectRef picture = {decks.assets.AddExternal(faces.SerializedPath()), texture.pathID};
        const GameData::ObjectRef sprite = decks.assets.Add(
            GameData::Sprite({.name = "Card", .texture = picture, .rect = {0, 0, 1, 1}, .pixelsToUnits = 2}));
        decks.AddAsset("assets/card.png", sprite, {picture});
        folder.Write("faces", faces.ToArchive().Bytes());
        folder.Write("decks", decks.ToArchive().Bytes());
    }

    void ChangeShared(ToldStory& story)
    {
        const int place = story.Pick(kPlaces), kind = story.Pick(9);
        const bool flag = story.Toss();
        Card& card = cards[size_t(place)];
        if (kind < 2)
        {
            story.Tell("the pictures are %s%s", faces ? "closed" : "opened", faces && flag ? " and destroyed" : "");
            if (!faces)
                faces = OpenFile("faces");
            else
            {
                UnloadAssetBundle(*std::exchange(faces, nullptr), flag);
                isSpriteSound &= !flag;
                for (Card& each : cards)
                    if (flag && each.look == kSeen)
                        each.look = kUnknown;
            }
        }
        else if (kind < 4)
        {
            story.Tell("the cards are %s%s", bundle ? "closed" : "opened", bundle && flag ? " and destroyed" : "");
            if (bundle)
                return Close(flag);
            bundle = OpenFile("decks");
            isSpriteSound = true;
        }
        else if (kind < 6 && bundle)
        {
            story.Tell("card %d is laid", place);
            isSpriteSound &= faces != nullptr;
            card.Show(LoadCard(), isSpriteSound ? kSeen : kUnknown);
        }
        else if (kind == 6)
        {
            story.Tell("card %d is taken away", place);
            card.Show(nullptr, kUnseen);
        }
        else if (kind == 7)
        {
            story.Tell("unused assets go");
            UnloadUnusedAssets();
        }
    }

    AssetBundle* faces = nullptr;
    bool isSpriteSound = true; // the open bundle's, which has found its picture, or will
};

TEST_F(SharedPicturesTest, StayWhileBundlesComeAndGo)
{
    TellStories({.count = 20, .length = 30},
                [this](ToldStory& story)
                {
                    const std::string difference = ChangeCards(story, [&] { ChangeShared(story); });
                    if (faces)
                        UnloadAssetBundle(*std::exchange(faces, nullptr), kDestroyLoadedObjects);
                    UnloadUnusedAssets();
                    return difference;
                });
}

/// Terrains give such values to their materials.
TEST_F(ShownAssetsTest, PatchesLeaveTheGamesOwnMaterialsAsTheyAre)
{
    Material& material = *Material::CreateMaterial(*GetShaderNameRegistry().FindShader("Sprites/Default"), 0);
    const FastPropertyName unknown("_Tide"); // to the shader
    material.SetFloat(unknown, 3);
    PatchAssetBundles({}, {});
    EXPECT_EQ(material.GetFloat(unknown), 3);
}
} // namespace
