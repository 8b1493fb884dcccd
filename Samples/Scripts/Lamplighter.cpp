#include "Samples/Scripts/Lamplighter.h"

#include "Samples/Scripts/Canal.h"
#include "Samples/Scripts/Cinema.h"
#include "Samples/Scripts/Feast.h"
#include "Samples/Scripts/Forge.h"
#include "Samples/Scripts/Inn.h"
#include "Samples/Scripts/Island.h"
#include "Samples/Scripts/Lake.h"
#include "Samples/Scripts/Parade.h"
#include "Samples/Scripts/Post.h"
#include "Samples/Scripts/PuppetTheatre.h"
#include "Samples/Scripts/Yard.h"
#include "ScriptClasses/AssetBundle.h"
#include "ScriptClasses/Lights.h"
#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/SplashScreen.h"

#include <cstdarg>
#include <cstdio>
#include <utility>

namespace Lanterns
{
static ExternalCall<int32_t(int32_t)> s_StrikeClock("ClockTower", "StrikeClock");
static int32_t s_ErrorsHeard = 0;
static int32_t s_LinesTold = 0;

void Tell(const char* format, ...)
{
    char line[500];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    Debug::Log(std::string("> ") + line);
    ++s_LinesTold;
}

int32_t CountLinesTold()
{
    return s_LinesTold;
}

void TakePicture(const std::string& what)
{
    Tell("A picture: %s.", what.c_str());
    if (!Application::IsBatchMode())
        ScreenCapture::CaptureScreenshot(what + ".png");
}

static void ListenToTheLog(const std::string& message, LogType type)
{
    if (type == LogType::kLog || type == LogType::kWarning)
        return;
    ++s_ErrorsHeard;
    if (message.find("on purpose") == std::string::npos)
        printf("An error that nobody expected: %s\n", message.c_str());
}

std::string Pole::Describe()
{
    return "a pole of " + std::to_string(length) + " feet with " + (hook ? hook->Describe() : "nothing");
}

/// The last thing that a pole ends in.
struct Hook : Tool
{
    std::string Describe() override { return "a hook"; }
};

// --- The evening ---

void Lamplighter::Start()
{
    Application::SetLogListener(&ListenToTheLog);
    StartCoroutine(Evening());
}

IEnumerator* Lamplighter::Evening()
{
    Tell("%s has walked %d steps at %g miles an hour, singing \"%s\".", called->Utf8().c_str(), route.steps, route.pace,
         route.song->Utf8().c_str());
    std::string list;
    for (int32_t i = 0; i < neighbours->Count(); ++i)
        list += (i == 0 ? "" : ", ") + (*neighbours)[i]->Utf8();
    Tell("She greets %s. She carries %s.", list.c_str(), tool->Describe().c_str());
    Tell("The sun sets at %d.", almanac->sunset);
    Tell("The clock strikes %d times.", s_StrikeClock(almanac->sunset));

    co_yield LightTheStreet();
    co_yield WaitInAllWays();
    co_yield ChaseMoths();
    co_yield VisitTheSquare();
    co_yield VisitTheFair();
    co_yield VisitTheTheatre();
    co_yield VisitTheYard();
    co_yield VisitTheCanal();
    co_yield VisitTheParade();
    co_yield VisitTheCinema();
    co_yield VisitTheIsland();
    GameObject::Find("sun")->SetActive(false); // it is night
    co_yield VisitTheInn();
    co_yield VisitTheForge();
    co_yield VisitTheLake();
    co_yield VisitTheFeast();
    co_yield VisitThePost();
    co_yield GoHome();
}

IEnumerator* Lamplighter::LightTheStreet()
{
    Tell("The lanterns are set to burn %s.",
         (*QualitySettings::GetNames())[QualitySettings::GetQualityLevel()]->Utf8().c_str());
    QualitySettings::SetQualityLevel(1); // for all evenings to come
    for (uintptr_t i = 0; i < lanterns->Length(); ++i)
        (*lanterns)[i]->SendMessage("OnLit", called);
    GameObject* old = GameObject::FindWithTag("Respawn");
    Tell("There is %s on %s.", old->GetTransform()->GetChild(0)->GetName().c_str(), old->GetName().c_str());
    co_yield nullptr;
    old->SetActive(false);
    old->SetActive(true);
    Object::Destroy(old);
    co_yield nullptr;
    Tell("The old lantern is %s.", Object::Exists(old) ? "still there" : "carried away");

    auto* height = New<AnimationCurve>();
    height->AddKey(0, 0);
    height->AddKey(2, 1);
    height->SetWrapModes(WrapMode::kClampForever, WrapMode::kPingPong);
    auto* glow = New<Gradient>();
    glow->SetKeys({{{1, 0, 0}, 0}, {{1, 1, 0}, 1}}, {{1, 0}});
    const float now = height->Evaluate(3); // on its way down
    Tell("The new flame flickers at %g of its height, %s.", now, glow->Evaluate(now).g == now ? "orange" : "pale");
}

IEnumerator* Lamplighter::WaitInAllWays()
{
    const int32_t frame = Time::GetFrameCount();
    co_yield nullptr;
    Tell("A frame passes: %d.", Time::GetFrameCount() - frame);
    const float time = Time::GetTime();
    co_yield New<WaitForSeconds>(0.1F);
    Tell("A moment passes: %s.", Time::GetTime() - time > 0.099F ? "long enough" : "too short");
    co_yield New<WaitForFixedUpdate>();
    co_yield New<WaitForEndOfFrame>();

    Invoke("OnBell", 0.05F);
    Coroutine* song = StartCoroutine(HumASong());
    co_yield song;
    Tell("The song is over: %s. The bell has rung: %s.", m_HasHummed ? "yes" : "no", m_HeardBell ? "yes" : "no");
}

IEnumerator* Lamplighter::HumASong()
{
    while (!m_HeardBell)
        co_yield nullptr;
    m_HasHummed = true;
}

IEnumerator* Lamplighter::ChaseMoths()
{
    while (!SplashScreen::IsFinished())
        co_yield nullptr;
    TakePicture("the street");
    co_yield New<WaitForSeconds>(0.1F);
    GameObject* swarm = New<GameObject>("Swarm");
    for (int32_t i = 0; i < 1000; ++i)
        Object::Instantiate(moth, swarm->GetTransform());
    co_yield nullptr;
    Tell("%d moths come to the light.", swarm->GetTransform()->GetChildCount());
    for (int32_t i = 0; i < 1000; i += 2)
        Object::Destroy(swarm->GetTransform()->GetChild(i)->GetGameObject());
    co_yield nullptr;
    Tell("%d stay.", swarm->GetTransform()->GetChildCount());
    Object::DestroyImmediate(swarm);
    Tell("The wind comes, and %d things are left in the street.",
         int(Object::FindObjectsOfType<Transform>()->Length()));
}

IEnumerator* Lamplighter::VisitTheSquare()
{
    SceneManager::SetLoadListener([](Scene scene) { Tell("%s comes into sight.", scene.GetName().c_str()); });
    AsyncOperation* loading = SceneManager::LoadSceneAsync("Square", true);
    int32_t frames = 0;
    for (; !loading->IsDone(); ++frames)
        co_yield nullptr;
    Tell("The square appears while she walks: %s.", frames > 1 ? "yes" : "no");
    SceneManager::SetLoadListener(nullptr);
    Scene square = SceneManager::GetSceneByName("Square");
    GameObject* fountain = (*square.GetRootGameObjects())[0];
    Tell("%d scenes; on the square stands %s.", SceneManager::GetSceneCount(), fountain->GetName().c_str());
    Mesh* stone = fountain->GetComponent<MeshFilter>()->GetMesh();
    Array<Vector3>* corners = stone->GetVertices();
    for (Vector3& corner : *corners)
        corner.y *= 3;
    stone->SetVertices({corners->begin(), corners->end()});
    stone->RecalculateBounds();
    Tell("Its stone has %d sides. A mason makes it %g feet high.", int(stone->GetTriangles()->Length()) / 6,
         fountain->GetComponent<MeshRenderer>()->GetBounds().extents.y * 2);
    fountain->GetComponent<MeshCollider>()->SetSharedMesh(stone);
    co_yield TossCoin();
    co_yield SceneManager::UnloadSceneAsync(square);
    Tell("The square lies behind her: %d scene.", SceneManager::GetSceneCount());
}

IEnumerator* Lamplighter::TossCoin()
{
    Coin* coin = (*Object::FindObjectsOfType<Coin>())[0];
    RaycastHit below;
    Physics::Raycast({coin->GetTransform()->GetPosition(), {0, -1, 0}}, &below);
    coin->GetComponent<Rigidbody>()->SetKinematic(false);
    while (!coin->fallenOn)
        co_yield New<WaitForFixedUpdate>();
    Tell("A coin falls %.1f feet, on %s.", below.distance, coin->fallenOn->GetName().c_str());
}

IEnumerator* Lamplighter::VisitTheFair()
{
    AssetBundle* prices = AssetBundle::LoadFromFile(Application::GetStreamingAssetsPath() + "/prices");
    PriceList* list = prices->LoadAsset<PriceList>("prices");
    for (int32_t i = 0; i < list->goods->Count(); ++i)
        Tell("At the fair, %s costs %d pennies.", (*list->goods)[i]->Utf8().c_str(), (*list->pennies)[i]);
    prices->Unload(true);
    Tell("The price list is %s.", Object::Exists(list) ? "still there" : "gone with the merchant");

    AssetBundleCreateRequest* opening =
        AssetBundle::LoadFromFileAsync(Application::GetStreamingAssetsPath() + "/fairground");
    co_yield opening;
    co_yield SceneManager::LoadSceneAsync("Fairground", true);
    GameObject* tent = (*SceneManager::GetSceneByName("Fairground").GetRootGameObjects())[0];
    Tell("There is %s in %s.", tent->GetTransform()->GetChild(0)->GetName().c_str(), tent->GetName().c_str());
    opening->GetAssetBundle()->Unload(false);
    Tell("The gate closes, but %s stays.", Object::Exists(tent) ? tent->GetName().c_str() : "nothing");
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Fairground"));
}

IEnumerator* Lamplighter::VisitTheTheatre()
{
    PuppetTheatre::BringSkies();
    co_yield SceneManager::LoadSceneAsync("Theatre", true);
    co_yield (*Object::FindObjectsOfType<PuppetTheatre>())[0]->Play();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Theatre"));
}

IEnumerator* Lamplighter::VisitTheYard()
{
    co_yield SceneManager::LoadSceneAsync("Yard", true);
    co_yield (*Object::FindObjectsOfType<Yard>())[0]->TearDownTheWall();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Yard"));
}

IEnumerator* Lamplighter::VisitTheCanal()
{
    co_yield SceneManager::LoadSceneAsync("Canal", true);
    co_yield (*Object::FindObjectsOfType<Canal>())[0]->Flow();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Canal"));
}

IEnumerator* Lamplighter::VisitTheParade()
{
    co_yield SceneManager::LoadSceneAsync("Parade", true);
    co_yield (*Object::FindObjectsOfType<Parade>())[0]->March();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Parade"));
}

IEnumerator* Lamplighter::VisitTheCinema()
{
    co_yield SceneManager::LoadSceneAsync("Cinema", true);
    co_yield (*Object::FindObjectsOfType<Cinema>())[0]->ShowTheFilm();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Cinema"));
}

IEnumerator* Lamplighter::VisitTheIsland()
{
    co_yield SceneManager::LoadSceneAsync("Island", true);
    co_yield (*Object::FindObjectsOfType<Island>())[0]->Visit();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Island"));
}

IEnumerator* Lamplighter::VisitTheInn()
{
    co_yield SceneManager::LoadSceneAsync("Inn", true);
    SceneManager::SetActiveScene(SceneManager::GetSceneByName("Inn"));
    co_yield (*Object::FindObjectsOfType<Inn>())[0]->Read();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Inn"));
}

IEnumerator* Lamplighter::VisitTheForge()
{
    co_yield SceneManager::LoadSceneAsync("Forge", true);
    SceneManager::SetActiveScene(SceneManager::GetSceneByName("Forge"));
    co_yield (*Object::FindObjectsOfType<Forge>())[0]->Work();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Forge"));
}

IEnumerator* Lamplighter::VisitTheLake()
{
    co_yield SceneManager::LoadSceneAsync("Lake", true);
    SceneManager::SetActiveScene(SceneManager::GetSceneByName("Lake"));
    co_yield (*Object::FindObjectsOfType<Lake>())[0]->LetLanternsGo();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Lake"));
}

IEnumerator* Lamplighter::VisitTheFeast()
{
    co_yield SceneManager::LoadSceneAsync("Feast", true);
    SceneManager::SetActiveScene(SceneManager::GetSceneByName("Feast"));
    co_yield (*Object::FindObjectsOfType<Feast>())[0]->Celebrate();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Feast"));
}

IEnumerator* Lamplighter::VisitThePost()
{
    co_yield SceneManager::LoadSceneAsync("Post", true);
    SceneManager::SetActiveScene(SceneManager::GetSceneByName("Post"));
    co_yield (*Object::FindObjectsOfType<Post>())[0]->Arrive();
    co_yield SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Post"));
}

/// Waits until all light has come back from the floor and the walls, and is to be seen.
static IEnumerator* WaitForLight()
{
    co_yield New<WaitForSeconds>(0.1F);
    while (!DynamicGI::IsConverged())
        co_yield nullptr;
    co_yield nullptr;
}

IEnumerator* Lamplighter::GoHome()
{
    Object::DontDestroyOnLoad(GetGameObject());
    DynamicGI::SetSynchronousMode(true); // her patience has its limits
    SceneManager::LoadScene("Home");
    co_yield nullptr;
    while (SceneManager::GetActiveScene().GetName() != "Home")
        co_yield nullptr;
    Tell("She is at %s. The street is %s.", SceneManager::GetActiveScene().GetName().c_str(),
         GameObject::Find("Street") ? "still there" : "gone");
    co_yield Resources::UnloadUnusedAssets();
    co_yield WaitForLight();
    TakePicture("her home");
    co_yield New<WaitForSeconds>(0.1F);
    auto* stove = GameObject::Find("stove")->GetComponent<MeshRenderer>();
    const Color embers = {0.9F, 0.25F, 0.05F, 1};
    stove->GetMaterial()->SetColor(Shader::PropertyToID("_EmissionColor"), embers);
    DynamicGI::SetEmissive(stove, embers);
    GameObject::Find("hearth")->GetTransform()->GetChild(0)->GetGameObject()->SetActive(true); // sparks
    Tell("She lights her stove. The room is warm.");
    co_yield WaitForLight();
    TakePicture("the fire");
    co_yield New<WaitForSeconds>(0.1F);

    StartCoroutine(Stumble());
    while (s_ErrorsHeard == 0)
        co_yield nullptr;
    Tell("She has stumbled %d time, and goes on.", s_ErrorsHeard);

    const int32_t evenings = PlayerPrefs::GetInt("evenings") + 1;
    PlayerPrefs::SetInt("evenings", evenings);
    Tell("This was evening %d.", evenings);

    static bool s_IsTired = false;
    Application::SetQuitCheck(
        []
        {
            if (!s_IsTired)
                Tell("But she is not yet tired.");
            return std::exchange(s_IsTired, true);
        });
    Application::Quit(3);
    co_yield nullptr;
    Application::Quit(20 + evenings);
}

IEnumerator* Lamplighter::Stumble()
{
    co_yield nullptr;
    Throw<System::InvalidOperationException>("A loose stone, left here on purpose.");
}

void Lamplighter::OnApplicationQuit()
{
    Tell("She thinks of her bed.");
}

// --- What the player may know ---

static const auto s_Route = Class<Route>("Lanterns.Route")
                                .Serializable()
                                .Field("steps", &Route::steps)
                                .Field("pace", &Route::pace)
                                .Field("song", &Route::song);
static const auto s_Tool = Class<Tool>("Lanterns.Tool").Serializable();
static const auto s_Pole = Class<Pole, Tool>("Lanterns.Pole")
                               .Serializable()
                               .Field("length", &Pole::length)
                               .Field("hook", &Pole::hook)
                               .With<SerializeReference>();
static const auto s_Hook = Class<Hook, Tool>("Lanterns.Hook").Serializable();
static const auto s_Almanac = Class<Almanac, ScriptableObject>("Lanterns.Almanac").Field("sunset", &Almanac::sunset);
static const auto s_PriceList = Class<PriceList, ScriptableObject>("Lanterns.PriceList")
                                    .Field("goods", &PriceList::goods)
                                    .Field("pennies", &PriceList::pennies);
static const auto s_Coin =
    Class<Coin, MonoBehaviour>("Lanterns.Coin").Field("fallenOn", &Coin::fallenOn, kNotSerialized);
static const auto s_Lamplighter = Class<Lamplighter, MonoBehaviour>("Lanterns.Lamplighter")
                                      .Field("called", &Lamplighter::called)
                                      .Field("route", &Lamplighter::route)
                                      .Field("neighbours", &Lamplighter::neighbours)
                                      .Field("lanterns", &Lamplighter::lanterns)
                                      .Field("moth", &Lamplighter::moth)
                                      .Field("almanac", &Lamplighter::almanac)
                                      .Field("tool", &Lamplighter::tool)
                                      .With<SerializeReference>()
                                      .Method("OnBell", &Lamplighter::OnBell);
} // namespace Lanterns
