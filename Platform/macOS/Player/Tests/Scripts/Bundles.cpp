#include "ScriptClasses/AssetBundle.h"
#include "ScriptClasses/Script.h"

#include <cstdio>

using namespace QuarnEngine;

namespace
{
struct Cargo : ScriptableObject
{
    int32_t weight = 0;
};

/// Fetches the cargo and sails to the scene "Harbour", each from a bundle of its own.
struct Ship : MonoBehaviour
{
    void Start() { StartCoroutine(Sail()); }

private:
    IEnumerator* Sail()
    {
        const std::string folder = Application::GetStreamingAssetsPath();
        AssetBundleCreateRequest* hold = AssetBundle::LoadFromFileAsync(folder + "/hold");
        co_yield hold;
        AssetBundleRequest* cargo = hold->GetAssetBundle()->LoadAssetAsync<Cargo>("cargo");
        co_yield cargo;
        printf("cargo of %d\n", static_cast<Cargo*>(cargo->GetAsset())->weight);
        AssetBundle::LoadFromFile(folder + "/harbour");
        co_yield SceneManager::LoadSceneAsync("Harbour");
    }
};

/// Awaits the ship in the harbour, and ends the game with both bundles loaded.
struct Pilot : MonoBehaviour
{
    void Start()
    {
        printf("%zu bundles in the harbour\n", size_t(AssetBundle::GetAllLoadedAssetBundles()->Length()));
        Application::Quit(3);
    }
};

struct Declarations
{
    Declarations()
    {
        Class<Cargo, ScriptableObject>("Game.Cargo").Field("weight", &Cargo::weight);
        Class<Ship, MonoBehaviour>("Game.Ship");
        Class<Pilot, MonoBehaviour>("Game.Pilot");
    }
} s_Declarations;
} // namespace
