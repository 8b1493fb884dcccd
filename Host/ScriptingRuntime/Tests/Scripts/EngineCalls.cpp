#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Wind.h"

// What scripts may rely on when they call the player. FileCalls.cpp and GraphicsCalls.cpp have more of it.

using namespace QuarnEngine;

namespace
{

// --- Scripts that the checks use, and other tests ---

/// Counts what it is told.
struct Listener : MonoBehaviour
{
    int32_t heard = 0;

    void Hear(int32_t value) { heard += value; }
    void HearOnce() { ++heard; }
    void Vanish() { DestroyImmediate(GetGameObject()); }
};
const auto s_Listener = Class<Listener, MonoBehaviour>("Game.Listener")
                            .Field("heard", &Listener::heard)
                            .Method("Hear", &Listener::Hear)
                            .Method("HearOnce", &Listener::HearOnce)
                            .Method("Vanish", &Listener::Vanish);

struct LoudListener : Listener
{
};
const auto s_LoudListener = Class<LoudListener, Listener>("Game.LoudListener");

struct Note : ScriptableObject
{
    bool isAwake = false;
    void Awake() { isAwake = true; }
};
const auto s_Note = Class<Note, ScriptableObject>("Game.Note").Method("Awake", &Note::Awake);

/// Wants to know what advertisers know the user by.
struct IdentifierReader : System::Delegate
{
    int32_t answers = 0;
    void Invoke(String* identifier, bool isTrackingEnabled, String* error)
    {
        answers += identifier->Utf8() == "abc" && isTrackingEnabled && error->Length() == 0;
    }
};
const auto s_IdentifierReader =
    Class<IdentifierReader, System::Delegate>("Game.IdentifierReader").Method("Invoke", &IdentifierReader::Invoke);

/// Alone on its game object, but for a Listener.
struct Hermit : MonoBehaviour
{
};
const auto s_Hermit = Class<Hermit, MonoBehaviour>("Game.Hermit")
                          .With<DisallowMultipleComponent>()
                          .With<RequireComponent>(&TypeOf<Listener>, &TypeOf<Transform>);

struct OldHermit : Hermit
{
    int32_t age = 90;
};
const auto s_OldHermit =
    Class<OldHermit, Hermit>("Game.OldHermit").Field("age", &OldHermit::age).With<DefaultExecutionOrder>(7);

// --- The player ---

void CheckTime()
{
    Time::SetFixedDeltaTime(0);
    Expect(Time::GetFixedDeltaTime() == 0.0001F);
    Time::SetFixedDeltaTime(0.5F);
    Expect(Time::GetFixedDeltaTime() == 0.5F);

    Time::SetTimeScale(0.25F);
    Time::SetTimeScale(-1);
    Expect(Time::GetTimeScale() == 0.25F);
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
    AsyncOperation* move = Screen::MoveMainWindowTo(display, {50, 40});
    Expect(!move->IsDone());
    Expect(Screen::MoveMainWindowTo(display, {30, 40}) == move); // the move that is under way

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

// --- Objects ---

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
    Expect(transform->GetLocalPosition() == Vector3{2, 1.5F, 1});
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
    Expect(!parent->AddComponent(Type::Of<WindZone>())); // tests leave its module out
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
    first->Invoke("NobodyHasThis", 1);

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
    Expect(!Object::Instantiate(original, original->GetTransform()->GetParent())->GetTransform()->GetParent());
    ExpectThrows<System::NullReferenceException>([] { Object::Instantiate<GameObject>(nullptr); });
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

// --- Scenes ---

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

// --- What is kept ---

void CheckPlayerPrefs()
{
    PlayerPrefs::SetInt("lives", 3);
    PlayerPrefs::SetFloat("volume", 0.5F);
    PlayerPrefs::SetString("name", "Ömer");
    Expect(PlayerPrefs::GetInt("lives") == 3 && PlayerPrefs::GetFloat("volume") == 0.5F);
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
                               .StaticMethod("DestroyLater", &DestroyLater)
                               .StaticMethod("IsDoomedGone", [] { return !Object::Exists(s_Doomed); })
                               .StaticMethod("Quit", [] { Application::Quit(3); });

} // namespace
