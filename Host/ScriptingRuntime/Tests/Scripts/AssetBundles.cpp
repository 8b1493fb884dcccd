#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/AssetBundle.h"
#include "ScriptClasses/Script.h"

// Asset bundles as a game uses them. The test writes the files: "lamps" holds a lamp, "street" its rules, "harbour" a
// scene with a pier.

using namespace QuarnEngine;

namespace
{

struct Lamp : ScriptableObject
{
    int32_t brightness = 0;
    TextAsset* rules = nullptr;
};

bool IsWhole(Lamp* lamp)
{
    return Object::Exists(lamp) && lamp->GetName() == "Red Lamp" && lamp->brightness == 7 &&
           Object::Exists(lamp->rules) && lamp->rules->GetText() == "No running.";
}

void ExpectLamp(Object* object)
{
    Expect(IsWhole(static_cast<Lamp*>(object)));
}

AssetBundle* FindBundleWith(const char* asset)
{
    for (AssetBundle* bundle : *AssetBundle::GetAllLoadedAssetBundles())
        if (bundle->Contains(asset))
            return bundle;
    return nullptr;
}

/// Lamps on show, from all bundles that have ever been there.
List<Lamp*>* s_Shown;

void ShowLamp()
{
    s_Shown = s_Shown ? s_Shown : New<List<Lamp*>>();
    AssetBundle* lamps = FindBundleWith("red lamp");
    if (Lamp* lamp = lamps ? lamps->LoadAsset<Lamp>("red lamp") : nullptr)
        s_Shown->Add(lamp);
}

/// Whether all lamps on show are whole. A lamp or its rules may be gone, but none may be half there.
bool AreShownLampsSound()
{
    for (int32_t i = 0; s_Shown && i < s_Shown->Count(); ++i)
    {
        Lamp* lamp = (*s_Shown)[i];
        if (Object::Exists(lamp) && (lamp->brightness != 7 || (Object::Exists(lamp->rules) && !IsWhole(lamp))))
            return false;
    }
    return true;
}

/// Asks for the lamp after all bundles were loaded.
bool IsNewLampWhole()
{
    return IsWhole(FindBundleWith("red lamp")->LoadAsset<Lamp>("red lamp"));
}

void LoadAndUnload()
{
    AssetBundle* street = AssetBundle::LoadFromFile("street");
    AssetBundle* lamps = AssetBundle::LoadFromFile("lamps");
    Expect(street && lamps && AssetBundle::GetAllLoadedAssetBundles()->Length() == 2);
    Expect(!AssetBundle::LoadFromFile("lamps"));
    Expect(lamps->GetName() == "lamps" && !lamps->IsStreamedSceneAssetBundle());
    Expect(lamps->Contains("red lamp") && lamps->GetAllAssetNames()->Length() == 1);

    auto* lamp = lamps->LoadAsset<Lamp>("Red Lamp");
    ExpectLamp(lamp);
    Expect(lamps->LoadAsset<Object>("assets/red lamp.asset") == lamp);
    Expect(!lamps->LoadAsset<TextAsset>("red lamp") && !lamps->LoadAsset<Lamp>("blue lamp"));
    Expect(lamps->LoadAssetWithSubAssets<Lamp>()->Length() == 1);

    // What was loaded stays, unless its bundle takes it along.
    TextAsset* rules = lamp->rules;
    lamps->Unload(false);
    Expect(Object::Exists(lamp) && !Object::Exists(lamps));
    Expect(street->LoadAsset<TextAsset>("rules") == rules && !street->LoadAsset<GameObject>("rules"));
    street->Unload(true);
    Expect(!Object::Exists(rules) && Object::Exists(lamp));
    Expect(AssetBundle::GetAllLoadedAssetBundles()->Length() == 0);
}

/// Loads and unloads the bundles as above, but over several frames.
IEnumerator* LoadAndUnloadInBackground()
{
    AssetBundleCreateRequest* streetRequest = AssetBundle::LoadFromFileAsync("street");
    AssetBundleCreateRequest* lampsRequest = AssetBundle::LoadFromFileAsync("lamps");
    while (!streetRequest->IsDone() || !lampsRequest->IsDone())
        co_yield nullptr;
    Expect(lampsRequest->GetProgress() == 1);
    AssetBundle* lamps = lampsRequest->GetAssetBundle();

    AssetBundleRequest* request = lamps->LoadAssetAsync<Lamp>("red lamp");
    while (!request->IsDone())
        co_yield nullptr;
    ExpectLamp(request->GetAsset());
    Expect(request->GetAllAssets()->Length() == 1);

    AsyncOperation* unloading = lamps->UnloadAsync(true);
    ExpectThrows<System::InvalidOperationException>([=] { lamps->LoadAsset<Lamp>("red lamp"); });
    ExpectThrows<System::InvalidOperationException>([=] { lamps->Unload(true); });
    Expect(!lamps->Contains("red lamp") && lamps->GetAllAssetNames()->Length() == 0);
    while (!unloading->IsDone())
        co_yield nullptr;
    Expect(!Object::Exists(lamps) && !Object::Exists(request->GetAsset()));

    // Whoever cannot wait gets it at once.
    lamps = AssetBundle::LoadFromFileAsync("lamps")->GetAssetBundle();
    ExpectLamp(lamps->LoadAssetAsync<Lamp>("red lamp")->GetAsset());
    request = lamps->LoadAssetAsync<Lamp>("red lamp");
    lamps->Unload(true); // waits for the request
    Expect(request->IsDone() && !request->GetAsset());
    AssetBundle::UnloadAllAssetBundles(true);
}

struct FileStream : Stream
{
    FileStream() {}
    explicit FileStream(const char* path) : file(fopen(path, "rb")) {}
    ~FileStream() { fclose(file); }

    int32_t Read(Array<uint8_t>* buffer, int32_t offset, int32_t count) override
    {
        if (isBroken)
            Throw<System::InvalidOperationException>("broken");
        return int32_t(fread(&(*buffer)[offset], 1, count, file));
    }
    void Seek(int64_t position) override { fseek(file, position, SEEK_SET); }
    int64_t GetLength() override
    {
        fseek(file, 0, SEEK_END);
        return ftell(file);
    }

    FILE* file = nullptr;
    bool isBroken = false;
};

/// The test's working directory is another one.
void ReadStreams(std::string directory)
{
    auto* streetFile = New<FileStream>((directory + "/street").c_str());
    AssetBundle* street = AssetBundle::LoadFromStream(streetFile);
    AssetBundle* lamps =
        AssetBundle::LoadFromStreamAsync(New<FileStream>((directory + "/lamps").c_str()), 0, 100)->GetAssetBundle();
    Expect(street && lamps);
    ExpectLamp(lamps->LoadAsset<Lamp>("red lamp"));
    AssetBundle::UnloadAllAssetBundles(true);
    streetFile->isBroken = true;
    Expect(!AssetBundle::LoadFromStream(streetFile));
}

/// "new lamps" has a lamp of brightness 9, and "street" is no patch for lamps.
void Patch()
{
    static InternalCall<void(Array<AssetBundle*>*, Array<String*>*)> s_Patch(
        "QuarnEngine.Experimental.AssetBundlePatching.AssetBundleUtility::PatchAssetBundles");
    AssetBundle* street = AssetBundle::LoadFromFile("street");
    AssetBundle* lamps = AssetBundle::LoadFromFile("lamps");
    auto* lamp = lamps->LoadAsset<Lamp>("red lamp");
    s_Patch(Array<AssetBundle*>::New({lamps}), Array<String*>::New({String::New("new lamps")}));
    Expect(Object::Exists(lamps) && Object::Exists(lamp) && lamp->brightness == 9 && Object::Exists(lamp->rules));
    Expect(lamps->LoadAsset<Lamp>("red lamp") == lamp);

    s_Patch(Array<AssetBundle*>::New({street}), Array<String*>::New({String::New("lamps")}));
    Expect(!Object::Exists(street) && !Object::Exists(lamp->rules));
    ExpectThrows<System::NullReferenceException>(
        [=] { s_Patch(Array<AssetBundle*>::New({street}), Array<String*>::New({String::New("street")})); });
    s_Patch(Array<AssetBundle*>::New({lamps}), nullptr);
    AssetBundle::UnloadAllAssetBundles(true);
}

void RefusesToRecompress()
{
    static InternalCall<AsyncOperation*(String*, String*, const uint32_t*, uint32_t, int32_t)> s_Recompress(
        "QuarnEngine.AssetBundle::RecompressAssetBundleAsync_Internal_Injected");
    constexpr uint32_t kLZMA[] = {1, 0, 0};
    ExpectThrows<System::ArgumentException>([&]
                                            { s_Recompress(String::New("lamps"), String::New("lamps"), kLZMA, 0, 0); });
}

IEnumerator* VisitHarbour()
{
    AssetBundle* harbour = AssetBundle::LoadFromFile("harbour");
    Expect(harbour->IsStreamedSceneAssetBundle() && harbour->GetAllScenePaths()->Length() == 1);
    ExpectThrows<System::InvalidOperationException>([=] { harbour->LoadAsset<Object>("harbour"); });
    for (int i = 0; i < 2; ++i)
    {
        AsyncOperation* loading = SceneManager::LoadSceneAsync(i == 0 ? "Harbour" : "Assets/Sea/Harbour.quarn", true);
        while (!loading->IsDone())
            co_yield nullptr;
        Expect(SceneManager::GetSceneByName("Harbour").IsLoaded() && GameObject::Find("Pier"));
        AsyncOperation* unloading = SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Harbour"));
        while (!unloading->IsDone())
            co_yield nullptr;
        Expect(!GameObject::Find("Pier"));
    }
    harbour->Unload(true);
    Expect(AssetBundle::GetAllLoadedAssetBundles()->Length() == 0);
}

IEnumerator* s_Story = nullptr;

const auto s_Lamp =
    Class<Lamp, ScriptableObject>("Game.Lamp").Field("brightness", &Lamp::brightness).Field("rules", &Lamp::rules);
const auto s_FileStream = Class<FileStream, Stream>("Game.FileStream");
const auto s_AssetBundles =
    Class<void>("Game.AssetBundles")
        .StaticMethod("LoadAndUnload", &LoadAndUnload)
        .StaticMethod("LoadAndUnloadInBackground", [] { s_Story = LoadAndUnloadInBackground(); })
        .StaticMethod("VisitHarbour", [] { s_Story = VisitHarbour(); })
        .StaticMethod("ReadStreams", [] { ReadStreams(getenv("HOME")); })
        .StaticMethod("Patch", &Patch)
        .StaticMethod("ShowLamp", &ShowLamp)
        .StaticMethod("AreShownLampsSound", &AreShownLampsSound)
        .StaticMethod("IsNewLampWhole", &IsNewLampWhole)
        .StaticMethod("RefusesToRecompress", &RefusesToRecompress)
        .StaticMethod("GoOn", [] { return s_Story->MoveNext(); });

} // namespace
