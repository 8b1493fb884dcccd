#include "Samples/Scripts/Island.h"

#include "ScriptClasses/Canvas.h"
#include "ScriptClasses/ImmediateGUI.h"
#include "ScriptClasses/TextRendering.h"

#include <cmath>

namespace Lanterns
{
using namespace QuarnEngine::AI;

static const char s_Name[] = "The Moth & Lamp";

IEnumerator* Island::Visit()
{
    Tell("An inn stands on an island, %.1f feet high.", ground->SampleHeight(wall->GetPosition()));
    WriteName();
    HangUpPennant();
    fire->Simulate(5);
    Tell("%d sparks fly over a fire.", fire->GetParticleCount());
    fire->Play();
    for (int frame = 0; frame < 3; ++frame) // wait until the place is drawn
        co_yield nullptr;
    TakePicture("the island");
    co_yield New<WaitForSeconds>(0.1F);

    DigForTreasure();
    BuildPaths();
    Time::SetTimeScale(3); // goats have time
    co_yield WalkAround();
    Time::SetTimeScale(1);
    TakePicture("the goat");
    co_yield New<WaitForSeconds>(0.1F);
    Time::SetTimeScale(3);
    co_yield CrossTheDitch();
    co_yield CallTheSheep();
    Time::SetTimeScale(1);
    TakePicture("the flock");
    co_yield New<WaitForSeconds>(0.1F);
    NavMesh::RemoveAllNavMeshData();
}

void Island::WriteName()
{
    auto* text = GetGameObject()->AddComponent<TextMesh>();
    auto* renderer = GetGameObject()->GetComponent<MeshRenderer>(); // comes with the TextMesh
    renderer->SetMaterial(Font::GetDefault()->GetMaterial());
    text->SetFont(Font::GetDefault());
    text->SetFontSize(64);
    text->SetCharacterSize(0.12F);
    text->SetAnchor(TextAnchor::MiddleCenter);
    text->SetColor({0.2F, 0.1F, 0.05F, 1});
    text->SetText(s_Name);
    const float width = New<TextGenerator>()->GetPreferredWidth(s_Name, {.font = Font::GetDefault(), .fontSize = 16});
    Tell("Its sign says \"%s\", and is %.0f fingers wide.", s_Name, width);
}

/// Over the picture, in its upper right corner.
void Island::HangUpPennant()
{
    auto* canvas = New<GameObject>("a pole")->AddComponent<Canvas>();
    SceneManager::MoveGameObjectToScene(canvas->GetGameObject(), SceneManager::GetSceneByName("Island"));
    canvas->SetRenderMode(RenderMode::kScreenSpaceOverlay);
    auto* pennant = New<GameObject>("a pennant");
    auto* place = pennant->AddComponent<RectTransform>();
    place->SetParent(canvas->GetTransform(), false);
    place->SetAnchors({1, 1}, {1, 1});
    place->SetPivot({1, 1});
    place->SetAnchoredPosition({-20, -20});
    place->SetSizeDelta({120, 60});

    auto* cloth = New<Mesh>("cloth");
    const Vector3 corners[] = {{-120, 0, 0}, {0, -30, 0}, {-120, -60, 0}};
    constexpr int32_t kTriangle[] = {0, 1, 2};
    cloth->SetVertices(corners);
    cloth->SetTriangles(kTriangle);
    auto* renderer = pennant->AddComponent<CanvasRenderer>();
    renderer->SetMaterial(Canvas::GetDefaultCanvasMaterial(), nullptr);
    renderer->SetMesh(cloth);
    renderer->SetColor({0.85F, 0.3F, 0.2F, 1});
}

void Island::OnGUI()
{
    GUI::Button({20, 20, 130, 30}, "Order a soup");
}

Vector3 Island::GetPlace(float east, float north)
{
    const Vector3 middle = wall->GetPosition();
    Vector3 place = {middle.x + east, 0, middle.z + north};
    place.y = ground->SampleHeight(place);
    return place;
}

void Island::DigForTreasure()
{
    TerrainCallbacks::textureChanged = [](Terrain* terrain, const std::string& texture, const RectInt& texels, bool)
    {
        Tell("Somebody digs for a treasure. In %s there are %s now: %d by %d feet.", terrain->GetName().c_str(),
             texture.c_str(), texels.width, texels.height);
    };
    ground->GetTerrainData()->SetHoles(32, 15, TerrainData::Grid<bool>::New(4, 4));
    TerrainCallbacks::textureChanged = nullptr;
}

void Island::BuildPaths()
{
    const Bounds garden = {wall->GetPosition(), {32, 9, 32}};
    auto* sources = New<List<NavMeshBuildSource>>();
    for (const NavMeshBuildSource& source :
         *NavMeshBuilder::CollectSources(garden, ~0, NavMeshCollectGeometry::PhysicsColliders))
        sources->Add(source);
    auto* paths = New<NavMeshData>(0);
    NavMeshBuildSettings settings = NavMesh::GetSettingsByID(0);
    settings.agentSlope = 60;
    NavMeshBuilder::UpdateNavMeshData(paths, settings, sources, garden);
    NavMesh::AddNavMeshData(paths);
}

/// The length of the way in feet; 0 when there is no way.
static float GetPathLength(const Vector3& start, const Vector3& end)
{
    auto* path = New<NavMeshPath>();
    NavMesh::CalculatePath(start, end, kAllAreas, path);
    Array<Vector3>* corners = path->GetCorners();
    float length = 0;
    for (uint32_t i = 0; i + 1 < corners->Length(); ++i)
        length += ((*corners)[i + 1] - (*corners)[i]).Length();
    return length;
}

static IEnumerator* Walk(NavMeshAgent* walker, Vector3 end)
{
    walker->SetDestination(end);
    do
        co_yield nullptr;
    while (walker->GetPathPending() || walker->GetRemainingDistance() > 0.1F);
    const Vector3 away = walker->GetTransform()->GetPosition() - end;
    Tell("It has %s.", std::hypot(away.x, away.z) < 0.2F ? "arrived" : "lost its way");
}

IEnumerator* Island::WalkAround()
{
    const Vector3 start = goat->GetPosition(), meadow = wall->GetPosition() * 2 - start;
    Tell("To the meadow, a goat has to go %.0f feet, around a wall.", GetPathLength(start, meadow));
    co_yield Walk(goat->GetGameObject()->AddComponent<NavMeshAgent>(), meadow);
}

IEnumerator* Island::CrossTheDitch()
{
    const Vector3 here = goat->GetPosition(), cliff = GetPlace(15.8F, 0);
    const float wayAround = GetPathLength(here, cliff);
    GameObject* bridge = Object::Instantiate(plank, ground->GetTransform())->GetGameObject();
    bridge->GetTransform()->SetPosition(GetPlace(10.2F, 0) + Vector3{2.3F, 0.05F, 0});
    bridge->GetTransform()->SetLocalScale({4.6F, 0.1F, 0.7F});
    bridge->SetActive(true);
    auto* link = bridge->AddComponent<OffMeshLink>();
    Transform* ends[2];
    for (int i = 0; i < 2; ++i)
    {
        ends[i] = New<GameObject>("end")->GetTransform();
        ends[i]->SetParent(bridge->GetTransform(), false);
        ends[i]->SetPosition(GetPlace(i == 0 ? 10.2F : 14.8F, 0));
    }
    link->SetStartTransform(ends[0]);
    link->SetEndTransform(ends[1]);
    link->UpdatePositions();
    co_yield nullptr;
    Tell("To the cliff it is %.0f feet, around a ditch; over a plank %.0f.", wayAround, GetPathLength(here, cliff));
    co_yield Walk(goat->GetComponent<NavMeshAgent>(), cliff);
}

IEnumerator* Island::CallTheSheep()
{
    constexpr int kCount = 50, kInRow = 10;
    constexpr float kMostSeconds = 20, kDeep = 2;
    std::vector<NavMeshAgent*> flock;
    for (int i = 0; i < kCount; ++i)
    {
        const float column = float(i % kInRow), row = float(i / kInRow);
        GameObject* each = Object::Instantiate(sheep, ground->GetTransform())->GetGameObject();
        each->GetTransform()->SetPosition(GetPlace(-2 + 1.1F * column, -24 + 1.1F * row));
        each->GetTransform()->SetLocalScale({0.4F, 0.5F, 0.8F});
        each->SetActive(true);
        flock.push_back(each->AddComponent<NavMeshAgent>());
        flock.back()->SetRadius(0.35F);
        flock.back()->SetBaseOffset(0.6F);
        flock.back()->SetDestination(GetPlace(-3 + 1.2F * column, -12 + 1.2F * row));
    }
    const float start = Time::GetTime();
    int arrived = 0, fallen = 0;
    while (arrived < kCount && Time::GetTime() - start < kMostSeconds)
    {
        co_yield nullptr;
        arrived = fallen = 0;
        for (NavMeshAgent* each : flock)
        {
            arrived += !each->GetPathPending() && each->GetRemainingDistance() < 0.5F;
            fallen += each->GetTransform()->GetPosition().y < kDeep;
        }
    }
    Tell("%d sheep climb the hill, around the hole. %d fall into it.", arrived, fallen);
}

static const auto s_Island = Class<Island, MonoBehaviour>("Lanterns.Island")
                                 .Field("ground", &Island::ground)
                                 .Field("wall", &Island::wall)
                                 .Field("fire", &Island::fire)
                                 .Field("goat", &Island::goat)
                                 .Field("sheep", &Island::sheep)
                                 .Field("plank", &Island::plank);
} // namespace Lanterns
