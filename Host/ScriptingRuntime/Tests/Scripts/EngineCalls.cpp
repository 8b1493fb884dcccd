#include "Host/ScriptClasses/Script.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

// What scripts may rely on when they call the player.

using namespace QuarnEngine;

namespace
{

void CheckTime()
{
    Time::SetFixedDeltaTime(0);
    Expect(Time::GetFixedDeltaTime() == 0.0001f);
    Time::SetFixedDeltaTime(0.5f);
    Expect(Time::GetFixedDeltaTime() == 0.5f);

    Time::SetTimeScale(0.25f);
    Time::SetTimeScale(-1);
    Expect(Time::GetTimeScale() == 0.25f);
}

void CheckApplication()
{
    Expect(Application::GetProductName() == "Hügelland");
    Expect(Application::GetCommandLineValue("no-such-option").empty());
    Expect(Application::GetVersion() == "1.5");
    Expect(Application::GetPersistentDataPath().ends_with("/Library/Application Support/com.example.hills"));

    // Its wrapper says what is missing in the runtime's words.
    static InternalCall<String*(System::Object*, String*, int32_t)> s_GetValue("QuarnEngine.BootConfigData::GetValue");
    ExpectThrows<System::ArgumentNullException>([] { s_GetValue(nullptr, String::New("key"), 0); });

    static InternalCall<Array<String*>*()> s_GetTags("QuarnEngine.Application::GetBuildTags");
    static InternalCall<void(Array<String*>*)> s_SetTags("QuarnEngine.Application::SetBuildTags");
    s_SetTags(Array<String*>::New({String::New("demo"), nullptr}));
    Array<String*>* tags = s_GetTags();
    Expect(tags->Length() == 2 && (*tags)[0]->Utf8() == "demo" && (*tags)[1]->Length() == 0);
}

void CheckScreen()
{
    Screen::SetResolution(1024, 768, FullScreenMode::kWindowed);
    Expect(Screen::GetWidth() == 64); // until the next frame
    Array<Resolution>* resolutions = Screen::GetResolutions();
    Expect(resolutions->Length() == 2 && (*resolutions)[1].width == 1280);

    auto* displays = New<List<DisplayInfo>>();
    Screen::GetDisplayLayout(displays);
    Expect(displays->Count() == 2);
    const DisplayInfo display = (*displays)[1];
    Expect(display.width == 1600 && display.workArea.height == 1200 && display.name->Utf8() == "Projector");
    Expect(!Screen::MoveMainWindowTo(display, {30, 40})->IsDone());

    static InternalCall<String*()> s_GetClipboard("QuarnEngine.GUIUtility::get_systemCopyBuffer");
    static InternalCall<void(String*)> s_SetClipboard("QuarnEngine.GUIUtility::set_systemCopyBuffer");
    s_SetClipboard(String::New("Hügel"));
    Expect(s_GetClipboard()->Utf8() == "Hügel");
}

void CheckQuality()
{
#define QUALITY "QuarnEngine.QualitySettings::"
    static InternalCall<void(int32_t, bool)> s_SetLevel(QUALITY "SetQualityLevel");
    static InternalCall<int32_t()> s_GetLevel(QUALITY "GetQualityLevel");
    static InternalCall<Array<String*>*()> s_GetNames(QUALITY "get_names");
    s_SetLevel(99, true);
    Expect((*s_GetNames())[s_GetLevel()]->Utf8() == "Ultra");

    static InternalCall<void(int32_t)> s_SetTextureLimit(QUALITY "set_masterTextureLimit");
    static InternalCall<int32_t()> s_GetTextureLimit(QUALITY "get_globalTextureMipmapLimit");
    s_SetTextureLimit(20);
    Expect(s_GetTextureLimit() == 14);

    static InternalCall<void(const Vector3*)> s_SetSplit(QUALITY "set_shadowCascade4Split_Injected");
    static InternalCall<void(Vector3*)> s_GetSplit(QUALITY "get_shadowCascade4Split_Injected");
    Vector3 split = {0.1F, -1, 2};
    s_SetSplit(&split);
    s_GetSplit(&split);
    Expect(split == Vector3{0.1F, 0, 1});

    static InternalCall<void(String*, int32_t*)> s_GetGroup(QUALITY "GetTextureMipmapLimitSettings_Injected");
    int32_t group[2];
    ExpectThrows<System::ArgumentException>([&] { s_GetGroup(String::New("walls"), group); });
#undef QUALITY
}

void CheckSystemInfo()
{
    Expect(SystemInfo::GetProcessorType() == "Dynamo 9" && SystemInfo::GetSystemMemorySize() == 4096);
    Expect(SystemInfo::GetOperatingSystem() == "Mac OS X 12.3.1");
    static InternalCall<float()> s_GetBatteryLevel("QuarnEngine.SystemInfo::GetBatteryLevel");
    Expect(s_GetBatteryLevel() == -1);
}

void CheckProfilerControls()
{
    static InternalCall<void(bool)> s_Enable("QuarnEngine.Profiling.Profiler::set_enabled");
    static InternalCall<bool()> s_IsEnabled("QuarnEngine.Profiling.Profiler::get_enabled");
    static InternalCall<int64_t(Object*)> s_GetSize("QuarnEngine.Profiling.Profiler::GetRuntimeMemorySizeLong");
    static InternalCall<int64_t()> s_GetUsedSize("QuarnEngine.Profiling.Profiler::GetMonoUsedSizeLong");
    s_Enable(true);
    Expect(!s_IsEnabled() && s_GetUsedSize() > 0);
    ExpectThrows<System::ArgumentNullException>([] { s_GetSize(nullptr); });
}

void CheckLog()
{
    Debug::Log("plain");
    Debug::LogWarning("a warning");
    Debug::LogException(New<System::InvalidOperationException>("thrown"));
    ExpectThrows<System::NotSupportedException>(
        []
        {
            static InternalCall<System::Object*()> s_GetSwitches("QuarnEngine.Debug::get_diagnosticSwitches");
            s_GetSwitches();
        });
}

/// Counts what it is told.
struct Listener : MonoBehaviour
{
    int32_t heard = 0;

    void Hear(int32_t value) { heard += value; }
    void HearOnce() { ++heard; }
    void Vanish() { DestroyImmediate(GetGameObject()); }
};
struct LoudListener : Listener
{
};
struct Note : ScriptableObject
{
    bool isAwake = false;
    void Awake() { isAwake = true; }
};

/// Wants to know what advertisers know the user by.
struct IdentifierReader : System::Delegate
{
    int32_t answers = 0;
    void Invoke(String* identifier, bool isTrackingEnabled, String* error)
    {
        answers += identifier->Utf8() == "abc" && isTrackingEnabled && error->Length() == 0;
    }
};

void CheckTransforms()
{
    auto* house = New<GameObject>("House");
    auto* door = New<GameObject>("Door");
    Transform* transform = door->GetTransform();
    house->GetTransform()->SetPosition({1, 2, 3});
    house->GetTransform()->SetLocalScale({2, 2, 2});
    transform->SetPosition({5, 5, 5});

    transform->SetParent(house->GetTransform());
    Expect(transform->GetPosition() == Vector3{5, 5, 5});
    Expect(transform->GetLocalPosition() == Vector3{2, 1.5f, 1});
    Expect(transform->GetParent() == house->GetTransform() && transform->GetRoot() == house->GetTransform());
    Expect(house->GetTransform()->Find("Door") == transform && !house->GetTransform()->Find("Window"));
    Expect(house->GetTransform()->TransformPoint({1, 0, 0}) == Vector3{3, 2, 3});

    Expect(house->GetTransform()->GetChild(0) == transform);
    ExpectThrows<QuarnException>([=] { house->GetTransform()->GetChild(1); });
    static InternalCall<bool(Transform*, Transform*)> s_IsChildOf("QuarnEngine.Transform::IsChildOf");
    Expect(s_IsChildOf(transform, transform));
    ExpectThrows<System::ArgumentNullException>([=] { s_IsChildOf(transform, nullptr); });

    Object::DestroyImmediate(house);
    Expect(!Object::Exists(transform));
    ExpectThrows<System::NullReferenceException>([=] { transform->GetPosition(); });
}

void CheckRectTransforms()
{
    auto* window = New<GameObject>("Window")->AddComponent<RectTransform>();
    auto* text = New<GameObject>("Text")->AddComponent<RectTransform>();
    window->SetSizeDelta({200, 100});
    text->SetParent(window, false);
    text->SetAnchors({0, 0}, {1, 1});
    text->SetSizeDelta({-20, -10});
    text->SetPivot({0, 0});
    const Rect rect = text->GetRect();
    Expect(rect.x == 0 && rect.width == 180 && rect.height == 90 && text->GetSizeDelta().x == -20);

    text->SetAnchoredPosition({10, 5});
    Expect(text->GetLocalPosition() == Vector3{-90, -45, 0});
    text->SetLocalPosition({-80, -45, 0});
    Expect(text->GetAnchoredPosition().x == 20);
    Object::DestroyImmediate(window->GetGameObject());
}

void CheckGameObjects()
{
    auto* hero = New<GameObject>("Hero");
    Expect(hero->GetName() == "Hero" && GameObject::Find("Hero") == hero && !GameObject::Find("Villain"));
    Expect(hero->ToString()->Utf8() == "Hero (QuarnEngine.GameObject)");
    hero->SetTag("Player");
    Expect(hero->CompareTag("Player") && GameObject::FindWithTag("Player") == hero);
    Expect(GameObject::FindGameObjectsWithTag("Player")->Length() == 1);
    ExpectThrows<QuarnException>([] { GameObject::FindWithTag("Nobody"); });
    ExpectThrows<System::ArgumentException>([] { GameObject::FindGameObjectsWithTag(""); });
    hero->SetLayer(4);
    hero->SetLayer(32);
    Expect(hero->GetLayer() == 4);

    hero->SetActive(false);
    Expect(!hero->IsActiveSelf() && !GameObject::Find("Hero"));
}

void CheckComponents()
{
    auto* parent = New<GameObject>("Parent");
    auto* child = New<GameObject>("Child");
    child->GetTransform()->SetParent(parent->GetTransform());
    auto* quiet = parent->AddComponent<Listener>();
    auto* loud = child->AddComponent<LoudListener>();
    Expect(quiet && loud && loud->GetGameObject() == child);

    // By class, by base class, by the engine's class; from above and from below.
    Expect(child->GetComponent<Listener>() == loud && !parent->GetComponent<LoudListener>());
    Expect(parent->GetTransform()->GetComponentInChildren<LoudListener>() == loud);
    Expect(loud->GetComponentInParent<Transform>() == child->GetTransform());
    Expect(Object::FindObjectsOfType<Listener>()->Length() == 2);
    Expect(Object::FindObjectsOfType<LoudListener>()->Length() == 1);

    auto* found = New<List<Listener*>>();
    for (int32_t i = 0; i < 5; ++i)
        found->Add(quiet);
    parent->GetComponents(found, GameObject::kWithChildren);
    Expect(found->Count() == 2 && (*found)[0] == quiet && (*found)[1] == loud);
    child->SetActive(false);
    parent->GetComponents(found, GameObject::kWithChildren);
    Expect(found->Count() == 1);
    Expect(Object::FindObjectsOfType<LoudListener>()->Length() == 0);
    Expect(Object::FindObjectsOfType<LoudListener>(true)->Length() == 1);

    // Each child comes with what is below it, before the next one.
    for (GameObject* owner : {child, parent})
        New<GameObject>("Leaf")->GetTransform()->SetParent(owner->GetTransform());
    auto* transforms = New<List<Transform*>>();
    parent->GetComponents(transforms, GameObject::kWithChildren, true);
    Expect(transforms->Count() == 4 && (*transforms)[2] == child->GetTransform()->GetChild(0) &&
           (*transforms)[3] == parent->GetTransform()->GetChild(1));

    Expect(!parent->AddComponent(Type::Of<MonoBehaviour>()));
    Expect(!parent->AddComponent(Type::Of<Note>()));
    ExpectThrows<System::ArgumentException>([=] { parent->GetComponent(nullptr); });
}

void CheckMessages()
{
    auto* parent = New<GameObject>("Parent");
    auto* child = New<GameObject>("Child");
    child->GetTransform()->SetParent(parent->GetTransform());
    auto* first = parent->AddComponent<Listener>();
    auto* second = child->AddComponent<Listener>();

    parent->SendMessage("Hear", Box(2));
    child->SendMessageUpwards("Hear", Box(10));
    parent->BroadcastMessage("HearOnce");
    parent->SendMessage("NobodyHasThis");
    Expect(first->heard == 13 && second->heard == 11);

    first->Invoke("HearOnce", 1);
    second->Invoke("HearOnce", 1, 1);
    second->Invoke("Vanish", 1);
    second->CancelInvoke("Vanish");
    Expect(first->IsInvoking("HearOnce") && !second->IsInvoking("Vanish"));
    second->CancelInvoke();
    Expect(!second->IsInvoking("HearOnce"));

    child->AddComponent<Listener>();
    parent->BroadcastMessage("Vanish"); // the first receiver takes all the others with it
    Expect(!Object::Exists(second));
}

void CheckScriptableObjects()
{
    Note* note = ScriptableObject::CreateInstance<Note>();
    Expect(Object::Exists(note) && note->isAwake);
    note->SetName("a note");
    Expect(note->GetName() == "a note");

    static InternalCall<ScriptableObject*(String*)> s_CreateByName(
        "QuarnEngine.ScriptableObject::CreateScriptableObjectInstanceFromName");
    Expect(Object::Exists(s_CreateByName(String::New("Game.Note"))));
    Expect(!s_CreateByName(String::New("Game.Listener")));
}

void CheckClones()
{
    auto* original = New<GameObject>("Enemy");
    original->AddComponent<Listener>()->heard = 4;
    GameObject* clone = Object::Instantiate(original, {1, 2, 3}, {});
    Expect(clone->GetName() == "Enemy(Clone)" && clone->GetTransform()->GetPosition() == Vector3{1, 2, 3});
    Expect(clone->GetComponent<Listener>()->heard == 4);
    Listener* child = Object::Instantiate(clone->GetComponent<Listener>(), original->GetTransform());
    Expect(child->GetTransform()->GetParent() == original->GetTransform());
    Expect(child->GetTransform()->GetLocalPosition() == Vector3{1, 2, 3});
    ExpectThrows<System::NullReferenceException>([] { Object::Instantiate<GameObject>(nullptr); });
}

void CheckScenes()
{
    const Scene first = SceneManager::GetActiveScene();
    Expect(first.IsLoaded() && SceneManager::GetSceneAt(0) == first);
    ExpectThrows<System::IndexOutOfRangeException>([] { SceneManager::GetSceneAt(1); });

    const Scene cellar = SceneManager::CreateScene("Cellar");
    Expect(cellar.IsValid() && cellar.GetName() == "Cellar" && SceneManager::GetSceneByName("cellar") == cellar);
    ExpectThrows<System::ArgumentException>([] { SceneManager::CreateScene("Cellar"); });
    ExpectThrows<System::ArgumentException>([] { SceneManager::CreateScene(""); });

    auto* barrel = New<GameObject>("Barrel");
    SceneManager::MoveGameObjectToScene(barrel, cellar);
    Array<GameObject*>* roots = cellar.GetRootGameObjects();
    Expect(roots->Length() == 1 && (*roots)[0] == barrel);
    ExpectThrows<System::ArgumentException>([=] { SceneManager::MoveGameObjectToScene(barrel, {}); });
    ExpectThrows<System::ArgumentNullException>([=] { SceneManager::MoveGameObjectToScene(nullptr, cellar); });

    Expect(SceneManager::SetActiveScene(cellar) && !SceneManager::SetActiveScene(cellar));
    ExpectThrows<System::ArgumentException>([] { SceneManager::SetActiveScene({}); });
    Expect(!SceneManager::LoadSceneAsync("Attic"));
    ExpectThrows<System::ArgumentException>([] { SceneManager::UnloadSceneAsync({}); });
}

AsyncOperation* s_Unloading = nullptr;

void UnloadCellar()
{
    s_Unloading = SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Cellar"));
    Expect(s_Unloading && !s_Unloading->IsDone());
}

void CheckCellarIsGone()
{
    Expect(s_Unloading->IsDone() && s_Unloading->GetProgress() == 1);
    Expect(!SceneManager::GetSceneByName("Cellar").IsValid() && !GameObject::Find("Barrel"));
    s_Unloading = nullptr;
}

void CheckPlayerPrefs()
{
    PlayerPrefs::SetInt("lives", 3);
    PlayerPrefs::SetFloat("volume", 0.5f);
    PlayerPrefs::SetString("name", "Ömer");
    Expect(PlayerPrefs::GetInt("lives") == 3 && PlayerPrefs::GetFloat("volume") == 0.5f);
    Expect(PlayerPrefs::GetString("name") == "Ömer" && PlayerPrefs::GetInt("name", 7) == 7);
    PlayerPrefs::DeleteKey("lives");
    Expect(!PlayerPrefs::HasKey("lives") && PlayerPrefs::HasKey("name"));
    PlayerPrefs::DeleteAll();
    Expect(!PlayerPrefs::HasKey("name"));
}

void CheckResources()
{
    auto* rules = Resources::Load<TextAsset>("texts\\rules");
    Expect(rules && rules->GetText() == "No running.");
    Expect(!Resources::Load<TextAsset>("texts/nothing") && !Resources::Load<GameObject>("texts/rules"));
    ExpectThrows<System::ArgumentNullException>(
        []
        {
            static InternalCall<Object*(String*, Type*)> s_Load("QuarnEngine.ResourcesAPIInternal::Load");
            s_Load(String::New("texts/rules"), nullptr);
        });

    // What is a component to the script lies on a game object.
    Expect(Resources::Load<Transform>("lamp") == Resources::Load<GameObject>("lamp")->GetTransform());
    Expect(Resources::LoadAll<TextAsset>("Texts")->Length() == 2 && Resources::LoadAll<Object>("")->Length() == 3);
}

void CheckCaches()
{
    static InternalCall<void(String*, bool, int32_t*)> s_Add("QuarnEngine.Caching::AddCache_Injected");
    static InternalCall<void(int32_t, int32_t*)> s_GetAt("QuarnEngine.Caching::GetCacheAt_Injected");
    static InternalCall<void(const int32_t*)> s_SetCurrent("QuarnEngine.Caching::set_currentCacheForWriting_Injected");
    static InternalCall<void(const int32_t*, const int32_t*)> s_Move("QuarnEngine.Caching::MoveCacheBefore_Injected");
    static InternalCall<bool(const int32_t*)> s_Remove("QuarnEngine.Caching::RemoveCache_Injected");
    static InternalCall<int64_t(int32_t)> s_GetSpaceFree("QuarnEngine.Cache::Cache_GetSpaceFree");
    static InternalCall<void(int32_t, int64_t)> s_SetMaximum("QuarnEngine.Cache::Cache_SetMaximumDiskSpaceAvailable");
    static InternalCall<int32_t(int32_t)> s_GetIndex("QuarnEngine.Cache::Cache_GetIndex");
    static InternalCall<Array<Hash128>*(String*)> s_GetVersions("QuarnEngine.Caching::GetCachedVersions");

    int32_t shipped = -1, own = -1, none = -1;
    s_Add(String::New("shipped"), true, &shipped);
    s_GetAt(0, &own);
    ExpectThrows<System::IndexOutOfRangeException>([&] { s_GetAt(2, &none); });
    Expect(none == -1 && s_GetIndex(shipped) == 1 && s_GetIndex(none) == -1);
    s_SetMaximum(shipped, 500);
    Expect(s_GetSpaceFree(shipped) == 500);
    ExpectThrows<System::InvalidOperationException>([&] { s_GetSpaceFree(none); });
    ExpectThrows<System::InvalidOperationException>([&] { s_SetCurrent(&shipped); });
    ExpectThrows<System::ArgumentException>([&] { s_Move(&shipped, &none); });
    s_Move(&shipped, &own);
    Expect(s_GetIndex(shipped) == 0);
    Expect(s_GetVersions(String::New("level"))->Length() == 1);
    Expect(s_Remove(&shipped) && s_GetIndex(shipped) == -1);
}

void CheckFileReads()
{
    struct Handle
    {
        void* data;
        uint32_t version;
    };
    struct Command
    {
        void* buffer;
        int64_t offset, size;
    };
    static InternalCall<void(String*, const Command*, uint32_t, String*, uint64_t, int32_t, Handle*)> s_Read(
        "Quarn.IO.LowLevel.Unsafe.AsyncReadManager::ReadInternal_Injected");
    static InternalCall<int32_t(const Handle*)> s_GetStatus(
        "Quarn.IO.LowLevel.Unsafe.ReadHandle::GetReadStatus_Injected");
    static InternalCall<int64_t(const Handle*)> s_GetBytesRead(
        "Quarn.IO.LowLevel.Unsafe.ReadHandle::GetBytesRead_Injected");
    static InternalCall<void(const Handle*)> s_Release(
        "Quarn.IO.LowLevel.Unsafe.ReadHandle::ReleaseReadHandle_Injected");
    static InternalCall<bool(String*, String**, uint64_t*, uint64_t*)> s_GetLocalName(
        "Quarn.IO.LowLevel.Unsafe.VirtualFileSystem::GetLocalFileSystemName");
    static InternalCall<void(String*, uint64_t*)> s_GetNamespace(
        "Quarn.Content.ContentNamespace::GetOrCreate_Injected");
    static InternalCall<String*(const uint64_t*)> s_GetName(
        "Quarn.Content.ContentNamespace::GetNamespaceName_Injected");

    char text[4] = {};
    const Command command = {text, 1, 3};
    Handle read = {};
    s_Read(String::New("letters"), &command, 1, nullptr, 0, 0, &read);
    while (s_GetStatus(&read) == 1)
        ;
    Expect(s_GetBytesRead(&read) == 3 && std::string(text) == "bcd");
    s_Release(&read);

    uint64_t offset = 1, size = 0, first = 0, second = 0, again = 0;
    String* localName = nullptr;
    Expect(s_GetLocalName(String::New("letters"), &localName, &offset, &size) && offset == 0 && size == 4);

    s_GetNamespace(String::New("maps"), &first);
    s_GetNamespace(String::New("Maps"), &second);
    s_GetNamespace(String::New("maps"), &again);
    Expect(first == again && first != second && s_GetName(&second)->Utf8() == "Maps");
}

void CheckContentFiles()
{
    using Handle = uint64_t;
    struct Job
    {
        uint64_t group = 0;
        uint32_t manual = 0;
    };
    struct SceneParameters
    {
        int32_t loadMode, localPhysicsScenes;
        bool autoIntegrate;
    };
    static InternalCall<void(const Handle*, String*, const Handle*, int32_t, const Job*, Handle*)> s_Load(
        "Quarn.Loading.ContentLoadInterface::LoadContentFileAsync_Injected");
    static InternalCall<bool(const Handle*, int32_t)> s_Wait(
        "Quarn.Loading.ContentLoadInterface::WaitForLoadCompletion_Injected");
    static InternalCall<Object*(const Handle*, uint64_t)> s_GetObject(
        "Quarn.Loading.ContentLoadInterface::ContentFile_GetObject_Injected");
    static InternalCall<Array<Object*>*(const Handle*)> s_GetObjects(
        "Quarn.Loading.ContentLoadInterface::ContentFile_GetObjects_Injected");
    static InternalCall<void(const Handle*, Job*)> s_Unload(
        "Quarn.Loading.ContentLoadInterface::ContentFile_UnloadAsync_Injected");
    static InternalCall<bool(const Job*, int32_t)> s_WaitForJob(
        "Quarn.Loading.ContentLoadInterface::WaitForJobCompletion_Injected");
    static InternalCall<void(const Handle*, String*, String*, const SceneParameters*, const Handle*, int32_t,
                             const Job*, Handle*)>
        s_LoadScene("Quarn.Loading.ContentLoadInterface::LoadSceneAsync_Injected");
    static InternalCall<int32_t(const Handle*)> s_GetSceneStatus(
        "Quarn.Loading.ContentLoadInterface::ContentSceneFile_GetStatus_Injected");

    const Handle space = 1;
    const Job now;
    Handle file = 0, scene = 0;
    s_Load(&space, String::New("lamps"), nullptr, 0, &now, &file);
    Expect(s_Wait(&file, 0));
    Expect(s_GetObject(&file, 1)->GetName() == "Lamp" && !s_GetObject(&file, 9));
    Expect(s_GetObjects(&file)->Length() == 2);
    ExpectThrows<System::ArgumentException>([&] { s_Load(&space, String::New("lamps"), &scene, 1, &now, &file); });
    Expect(file == 0);

    file = 2;
    Job gone;
    s_Unload(&file, &gone);
    Expect(s_WaitForJob(&gone, 0) && !GameObject::Find("Lamp"));

    const SceneParameters additive = {1, 0, false};
    s_LoadScene(&space, String::New("lamps"), String::New("Street"), &additive, nullptr, 0, &now, &scene);
    Expect(s_Wait(&scene, 0) && s_GetSceneStatus(&scene) == 1);
}

/// "levels" is an archive with the file "forest".
void CheckArchives()
{
    struct FileInfo
    {
        String* name;
        int64_t size;
    };
    static InternalCall<void(String*, uint64_t*)> s_GetNamespace(
        "Quarn.Content.ContentNamespace::GetOrCreate_Injected");
    static InternalCall<void(const uint64_t*, String*, String*, uint64_t*)> s_Mount(
        "Quarn.IO.Archive.ArchiveFileInterface::MountAsync_Injected");
    static InternalCall<int32_t(const uint64_t*)> s_GetStatus(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_GetStatus_Injected");
    static InternalCall<String*(const uint64_t*)> s_GetPath(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_GetMountPath_Injected");
    static InternalCall<TrenoxArray*(const uint64_t*)> s_GetFiles(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_GetFileInfo_Injected");
    static InternalCall<void(const uint64_t*, void*)> s_Unmount(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_UnmountAsync_Injected");
    static InternalCall<bool(const uint64_t*)> s_IsValid(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_IsValid_Injected");

    uint64_t space = 0, archive = 0;
    s_GetNamespace(String::New("maps"), &space);
    s_Mount(&space, String::New("levels"), String::New("day"), &archive);
    while (s_GetStatus(&archive) == 0)
        ;
    Expect(s_GetStatus(&archive) == 1 && s_GetPath(&archive)->Utf8() == "ns:/maps/day/");
    auto* files = static_cast<Array<FileInfo>*>(s_GetFiles(&archive));
    Expect(files->Length() == 1 && (*files)[0].name->Utf8() == "forest" && (*files)[0].size == 5);
    uint64_t job[2];
    s_Unmount(&archive, job);
    Expect(!s_IsValid(&archive) && s_GetStatus(&archive) == 0);
}

/// As the runtime's own class holds it.
/// For classes whose objects hold the address of something native.
struct NativeHolder : System::Object
{
    void* native = nullptr;
};

void CheckGraphicsBuffers()
{
    static InternalCall<void*(int32_t, int32_t, int32_t, int32_t)> s_Init("QuarnEngine.GraphicsBuffer::InitBuffer");
    static InternalCall<void*(int32_t, int32_t, int32_t, int32_t)> s_InitCompute(
        "QuarnEngine.ComputeBuffer::InitBuffer");
    static InternalCall<void(NativeHolder*)> s_Destroy("QuarnEngine.GraphicsBuffer::DestroyBuffer");
    static InternalCall<bool(NativeHolder*)> s_IsValid("QuarnEngine.GraphicsBuffer::IsValidBuffer");
    static InternalCall<int32_t(NativeHolder*)> s_GetTarget("QuarnEngine.GraphicsBuffer::get_target");
    static InternalCall<void(NativeHolder*, Array<int32_t>*, int32_t, int32_t, int32_t, int32_t)> s_SetData(
        "QuarnEngine.GraphicsBuffer::InternalSetData");
    static InternalCall<void(NativeHolder*, Array<int32_t>*, int32_t, int32_t, int32_t, int32_t)> s_GetData(
        "QuarnEngine.GraphicsBuffer::InternalGetData");

    auto* buffer = New<NativeHolder>();
    ExpectThrows<System::ArgumentNullException>([&] { s_GetTarget(buffer); });
    s_Destroy(buffer);

    constexpr int32_t kVertex = 1, kStructured = 16;
    auto* numbers = Array<int32_t>::New({1, 2, 3, 4, 5, 6});
    buffer->native = s_Init(kVertex, 0, 4, 8);
    Expect(s_IsValid(buffer));
    s_SetData(buffer, numbers, 2, 2, 4, 4); // 3 to 6 into the second and third element
    auto* read = Array<int32_t>::New({0, 0, 0, 0});
    s_GetData(buffer, read, 1, 4, 2, 4);
    Expect((*read)[0] == 0 && (*read)[1] == 5 && (*read)[2] == 6 && (*read)[3] == 0);
    constexpr int32_t kRefused[][3] = {{1, 2, 4}, {0, 3, 4}, {6, 4, 4}, {-2, 2, 4}, {0, -2, 4}, {0, 1, 3}, {0, 1, 0}};
    for (const auto& [start, count, elementSize] : kRefused)
        ExpectThrows<System::ArgumentException>([&] { s_SetData(buffer, numbers, 0, start, count, elementSize); });
    s_Destroy(buffer);

    // The device has no compute shaders.
    buffer->native = s_InitCompute(4, 4, 0, 0);
    Expect(!s_IsValid(buffer) && s_GetTarget(buffer) == kStructured);
    s_SetData(buffer, numbers, 0, 0, 4, 4);
    s_Destroy(buffer);
}

void CheckCullingGroups()
{
#define GROUP "QuarnEngine.CullingGroup::"
    static InternalCall<void*(NativeHolder*)> s_Init(GROUP "Init");
    static InternalCall<void(NativeHolder*)> s_Dispose(GROUP "DisposeInternal");
    static InternalCall<void(NativeHolder*, Array<Vector4>*)> s_SetSpheres(GROUP "SetBoundingSpheres");
    static InternalCall<void(NativeHolder*, int32_t)> s_SetCount(GROUP "SetBoundingSphereCount");
    static InternalCall<void(NativeHolder*, int32_t)> s_Erase(GROUP "EraseSwapBack");
    static InternalCall<int32_t(NativeHolder*, bool, int32_t, int32_t, Array<int32_t>*, int32_t)> s_Query(
        GROUP "QueryIndices");
    static InternalCall<bool(NativeHolder*, int32_t)> s_IsVisible(GROUP "IsVisible");
    static InternalCall<void(NativeHolder*, Array<float>*)> s_SetDistances(GROUP "SetBoundingDistances");

    auto* group = New<NativeHolder>();
    ExpectThrows<System::ArgumentNullException>([&] { s_Dispose(group); });
    group->native = s_Init(group);
    auto* spheres = Array<Vector4>::New({{1, 0, 0, 1}, {2, 0, 0, 1}, {3, 0, 0, 1}, {4, 0, 0, 1}});
    s_SetSpheres(group, spheres);
    s_SetCount(group, 5); // more than there are
    s_Erase(group, 1);
    s_Erase(group, 3);
    Expect((*spheres)[1].x == 4);

    constexpr int32_t kIgnoreAll = 3;
    auto* found = Array<int32_t>::New({-1, -1});
    Expect(s_Query(group, false, 0, 0, nullptr, 0) == 3 && s_Query(group, true, 0, 0, nullptr, 0) == 0);
    Expect(s_Query(group, true, 9, kIgnoreAll, found, 2) == 1 && (*found)[0] == 2 && (*found)[1] == -1);
    ExpectThrows<System::IndexOutOfRangeException>([&] { s_Query(group, true, 0, 0, found, -1); });
    Expect(!s_IsVisible(group, 2));
    ExpectThrows<System::IndexOutOfRangeException>([&] { s_IsVisible(group, 3); });
    s_SetDistances(group, Array<float>::New({2, 1}));
    s_Dispose(group);
#undef GROUP
}

void CheckGraphicsSettings()
{
#define SETTINGS "QuarnEngine.Rendering.GraphicsSettings::"
    static InternalCall<void(int32_t, int32_t)> s_SetShaderMode(SETTINGS "SetShaderMode");
    static InternalCall<int32_t(int32_t)> s_GetShaderMode(SETTINGS "GetShaderMode");
    constexpr int32_t kDeferredShading = 0, kUnknown = 2, kMotionVectors = 5;
    s_SetShaderMode(kUnknown, 2);
    Expect(s_GetShaderMode(kDeferredShading) == 2 && s_GetShaderMode(kMotionVectors) == 1);

    static InternalCall<void(const Vector3*)> s_SetAxis(SETTINGS "set_transparencySortAxis_Injected");
    static InternalCall<void(Vector3*)> s_GetAxis(SETTINGS "get_transparencySortAxis_Injected");
    Vector3 axis = {0, 1, 0};
    s_SetAxis(&axis);
    axis = {};
    s_GetAxis(&axis);
    Expect(axis == Vector3{0, 1, 0});

    // The level's own pipeline goes first.
    static InternalCall<Object*()> s_GetCurrent(SETTINGS "get_INTERNAL_currentRenderPipeline");
    static InternalCall<void(Object*)> s_SetDefault(SETTINGS "set_INTERNAL_defaultRenderPipeline");
    static InternalCall<void(Object*)> s_SetOfLevel("QuarnEngine.QualitySettings::set_INTERNAL_renderPipeline");
    static InternalCall<Array<Object*>*()> s_GetAll(SETTINGS "GetAllConfiguredRenderPipelines");
    auto* simple = ScriptableObject::CreateInstance<Note>();
    auto* rich = ScriptableObject::CreateInstance<Note>();
    s_SetDefault(simple);
    Expect(s_GetCurrent() == simple);
    s_SetOfLevel(rich);
    Expect(s_GetCurrent() == rich && s_GetAll()->Length() == 2);

    static InternalCall<void(String*, Object*)> s_Register(SETTINGS "RegisterRenderPipeline");
    static InternalCall<Object*(String*)> s_GetSettings(SETTINGS "GetSettingsForRenderPipeline");
    s_Register(String::New("Rich"), simple);
    s_Register(String::New("Rich"), nullptr);
    Expect(s_GetSettings(String::New("Rich")) == simple && !s_GetSettings(String::New("rich")));
#undef SETTINGS

    static InternalCall<int32_t(String*)> s_GetPropertyID("QuarnEngine.Shader::PropertyToID");
    const int32_t color = s_GetPropertyID(String::New("_LampColor"));
    Expect(color == s_GetPropertyID(String::New("_LampColor")) && color != s_GetPropertyID(String::New("_LampSize")));
    Expect(s_GetPropertyID(nullptr) == -1);
}

void CheckGraphicsFormats()
{
#define FORMATS "QuarnEngine.Experimental.Rendering.GraphicsFormatUtility::"
    static InternalCall<int32_t(int32_t, bool)> s_FromTexture(FORMATS "GetGraphicsFormat_Native_TextureFormat");
    static InternalCall<int32_t(int32_t)> s_ToTexture(FORMATS "GetTextureFormat_Native_GraphicsFormat");
    static InternalCall<int32_t(int32_t)> s_GetDepthBits(FORMATS "GetDepthBits");
    static InternalCall<bool(int32_t)> s_IsSRGB(FORMATS "IsSRGBFormat");
    static InternalCall<bool(int32_t)> s_IsCrunched(FORMATS "IsCrunchFormat");
    static InternalCall<int64_t(int32_t, int32_t, int32_t, int32_t)> s_GetSize(FORMATS "ComputeMipChainSize_Native_2D");
#undef FORMATS
    constexpr int32_t kRGBA32 = 4, kRGBA8 = 8, kRGB32Float = 51, kD16S8 = 151;
    Expect(s_FromTexture(kRGBA32, true) == kRGBA8); // the project knows no sRGB
    Expect(s_ToTexture(kRGBA8) == kRGBA32 && s_ToTexture(kRGB32Float) == 0);
    Expect(s_GetDepthBits(kD16S8) == 16 && s_GetDepthBits(152) == 0 && s_GetDepthBits(-1) == 0);
    Expect(s_IsSRGB(4) && !s_IsSRGB(kRGBA8) && s_IsCrunched(65) && !s_IsCrunched(30));
    Expect(s_GetSize(4, 2, kRGBA8, -1) == (8 + 2 + 1) * 4 && s_GetSize(0, 64, kRGBA8, -1) == 0);

    static InternalCall<int32_t(int32_t)> s_GetPrimaries("QuarnEngine.ColorGamutUtility::GetColorPrimaries");
    Expect(s_GetPrimaries(3) == 2 && s_GetPrimaries(6) == -1 && s_GetPrimaries(-1) == -1);
}

void CheckGraphicsDevice()
{
    static InternalCall<String*()> s_GetName("QuarnEngine.SystemInfo::GetGraphicsDeviceName");
    static InternalCall<int32_t()> s_GetMaxTextureSize("QuarnEngine.SystemInfo::GetMaxTextureSize");
    static InternalCall<int32_t()> s_GetShaderLevel("QuarnEngine.SystemInfo::GetGraphicsShaderLevel");
    static InternalCall<bool(int32_t)> s_HasRenderTexture("QuarnEngine.SystemInfo::HasRenderTextureNative");
    static InternalCall<bool(int32_t)> s_HasBlending(
        "QuarnEngine.SystemInfo::SupportsBlendingOnRenderTextureFormatNative");
    static InternalCall<int32_t(const int32_t*)> s_GetSamples(
        "QuarnEngine.SystemInfo::GetRenderTextureSupportedMSAASampleCount_Injected");
    static InternalCall<float(int32_t)> s_GetPaperWhite("QuarnEngine.HDROutputSettings::GetPaperWhiteNits");

    Expect(s_GetName()->Utf8() == "Null Device" && s_GetMaxTextureSize() == 4096 && s_GetShaderLevel() == 30);
    constexpr int32_t kDepth = 1, kNoFormat = 99;
    Expect(s_HasRenderTexture(kDepth) && !s_HasBlending(kDepth) && !s_HasRenderTexture(kNoFormat));

    constexpr int32_t kRGBA8 = 8, k2D = 2, k3D = 3;
    int32_t texture[13] = {64, 64, 64, 1, 1, kRGBA8, 0, 0, k2D};
    Expect(s_GetSamples(texture) == 4); // the test's device has no more
    texture[8] = k3D;
    Expect(s_GetSamples(texture) == 1);

    ExpectThrows<System::InvalidOperationException>([] { s_GetPaperWhite(0); });

    static InternalCall<int32_t()> s_GetQueuedFrames("QuarnEngine.QualitySettings::get_maxQueuedFrames");
    static InternalCall<void(int32_t)> s_SetQueuedFrames("QuarnEngine.QualitySettings::set_maxQueuedFrames");
    for (const auto& [wanted, stored] : {std::pair{25, 10}, {-5, -1}, {3, 3}})
    {
        s_SetQueuedFrames(wanted);
        Expect(s_GetQueuedFrames() == stored);
    }
    static InternalCall<void(const uint64_t*)> s_SetDebugSettings(
        "QuarnEngineInternal.GraphicsDeviceDebug::set_settings_Injected");
    constexpr uint64_t kSettings = 7ULL << 32 | 1;
    s_SetDebugSettings(&kSettings);
}

GameObject* s_Doomed = nullptr;

void DestroyLater()
{
    s_Doomed = New<GameObject>("Doomed");
    auto* listener = s_Doomed->AddComponent<Listener>();
    Object::Destroy(s_Doomed, 1);
    Expect(listener->IsEnabled());
    Object::Destroy(s_Doomed);
    Expect(Object::Exists(s_Doomed) && !listener->IsEnabled());
    Object::Destroy(nullptr);
}

const auto s_EngineCalls = Class<void>("Game.EngineCalls")
                               .StaticMethod("CheckTime", &CheckTime)
                               .StaticMethod("CheckApplication", &CheckApplication)
                               .StaticMethod("CheckScreen", &CheckScreen)
                               .StaticMethod("CheckQuality", &CheckQuality)
                               .StaticMethod("CheckSystemInfo", &CheckSystemInfo)
                               .StaticMethod("CheckProfilerControls", &CheckProfilerControls)
                               .StaticMethod("CheckLog", &CheckLog)
                               .StaticMethod("CheckTransforms", &CheckTransforms)
                               .StaticMethod("CheckRectTransforms", &CheckRectTransforms)
                               .StaticMethod("CheckGameObjects", &CheckGameObjects)
                               .StaticMethod("CheckComponents", &CheckComponents)
                               .StaticMethod("CheckMessages", &CheckMessages)
                               .StaticMethod("CheckScriptableObjects", &CheckScriptableObjects)
                               .StaticMethod("CheckClones", &CheckClones)
                               .StaticMethod("CheckScenes", &CheckScenes)
                               .StaticMethod("UnloadCellar", &UnloadCellar)
                               .StaticMethod("CheckCellarIsGone", &CheckCellarIsGone)
                               .StaticMethod("CheckResources", &CheckResources)
                               .StaticMethod("CheckPlayerPrefs", &CheckPlayerPrefs)
                               .StaticMethod("CheckCaches", &CheckCaches)
                               .StaticMethod("CheckFileReads", &CheckFileReads)
                               .StaticMethod("CheckContentFiles", &CheckContentFiles)
                               .StaticMethod("CheckArchives", &CheckArchives)
                               .StaticMethod("CheckGraphicsBuffers", &CheckGraphicsBuffers)
                               .StaticMethod("CheckCullingGroups", &CheckCullingGroups)
                               .StaticMethod("CheckGraphicsSettings", &CheckGraphicsSettings)
                               .StaticMethod("CheckGraphicsFormats", &CheckGraphicsFormats)
                               .StaticMethod("CheckGraphicsDevice", &CheckGraphicsDevice)
                               .StaticMethod("DestroyLater", &DestroyLater)
                               .StaticMethod("IsDoomedGone", [] { return !Object::Exists(s_Doomed); })
                               .StaticMethod("Quit", [] { Application::Quit(3); });

const auto s_NativeHolder = Class<NativeHolder>("Game.NativeHolder");
const auto s_Listener = Class<Listener, MonoBehaviour>("Game.Listener")
                            .Field("heard", &Listener::heard)
                            .Method("Hear", &Listener::Hear)
                            .Method("HearOnce", &Listener::HearOnce)
                            .Method("Vanish", &Listener::Vanish);
const auto s_LoudListener = Class<LoudListener, Listener>("Game.LoudListener");
struct Hermit : MonoBehaviour
{
};
struct OldHermit : Hermit
{
};
const auto s_Hermit = Class<Hermit, MonoBehaviour>("Game.Hermit")
                          .With<DisallowMultipleComponent>()
                          .With<RequireComponent>(&TypeOf<Listener>, &TypeOf<Transform>);
const auto s_OldHermit = Class<OldHermit, Hermit>("Game.OldHermit").With<DefaultExecutionOrder>(7);
const auto s_IdentifierReader =
    Class<IdentifierReader, System::Delegate>("Game.IdentifierReader").Method("Invoke", &IdentifierReader::Invoke);
const auto s_Note = Class<Note, ScriptableObject>("Game.Note").Method("Awake", &Note::Awake);

} // namespace
