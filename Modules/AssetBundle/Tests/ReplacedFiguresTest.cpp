#include "GameData/AnimationClip.h"
#include "GameData/AnimatorController.h"
#include "GameData/AssetBundle.h"
#include "Modules/Animation/AnimationModule.h"
#include "Modules/Animation/Animator/Tests/AnimatorSystem.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Modules/AssetBundle/PatchAssetBundles.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#include <gtest/gtest.h>

namespace
{
/// The clips that move a figure lie in a bundle, which changes while the figure moves.
struct ReplacedFiguresTest : testing::Test, AnimatorSystem
{
    ReplacedFiguresTest()
    {
        InitializeAsyncUploadManager();
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        CleanupAnimationModule(); // it starts anew, with all others
        ModuleCallbacks::Get().initialize.Invoke();
        WriteBundle("figure", 1);
        WriteBundle("new figure", 2);
    }
    ~ReplacedFiguresTest() override
    {
        DestroyAllObjects();
        ModuleCallbacks::Get().cleanup.Invoke();
        CleanupAsyncUploadManager();
    }

    /// Writes a bundle with a controller that holds the figure at a height.
    void WriteBundle(const char* file, float height) const
    {
        GameData::AssetBundle bundle("figure");
        const std::vector<std::array<float, 3>> heights = {{0, height, 0}, {0, height, 0}};
        const GameData::ObjectRef clip = bundle.assets.Add(GameData::AnimationClip(
            {.name = "Hover", .movements = {{"", GameData::ClipMovement::kPosition, heights}}}));
        const GameData::AnimatorState state = {.name = "Hover", .motions = {{{.clip = 0}}}};
        bundle.AddAsset("assets/figure.controller", bundle.assets.Add(GameData::AnimatorController(
                                                        {.stateMachines = {{.states = {state}}}, .clips = {clip}})));
        folder.Write(file, bundle.ToArchive().Bytes());
    }
    static size_t CountAssets()
    {
        return Object::CountObjectsOfType(AnimatorController::GetClassType()) +
               Object::CountObjectsOfType(AnimationClip::GetClassType());
    }
};
} // namespace

TEST_F(ReplacedFiguresTest, MoveAsTheirNewestBundleSays)
{
    auto* load = NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, "figure", uint64_t(0), 0u);
    AssetBundle* bundle = load->LoadNow();
    load->Release();
    const int32_t bundleID = bundle->GetInstanceID();
    GameObject& figure = MakeGameObject("figure", Vector3f::kZero);
    Object* controller = bundle->GetPathRange("assets/figure.controller").begin()->second.asset;
    Add<Animator>(figure).SetRuntimeAnimatorController(static_cast<AnimatorController*>(controller));
    RunFrame();
    EXPECT_EQ(figure.GetTransform()->GetPosition().y, 1);

    PatchAssetBundles({bundle}, {"new figure"});
    RunFrame();
    EXPECT_EQ(figure.GetTransform()->GetPosition().y, 2);
    EXPECT_EQ(CountAssets(), 2u);

    // The animator hears that they go, and asks for them.
    UnloadAssetBundle(*static_cast<AssetBundle*>(Object::FindLoaded(bundleID)), kDestroyLoadedObjects);
    RunFrame();
    EXPECT_EQ(CountAssets(), 0u);
}
