#include "Samples/Scripts/Island.h"

#include "Host/ScriptClasses/Canvas.h"
#include "Host/ScriptClasses/ImmediateGUI.h"
#include "Host/ScriptClasses/TextRendering.h"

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
    BuildPaths();
    for (int frame = 0; frame < 3; ++frame) // it is drawn first
        co_yield nullptr;
    TakePicture("the island");
    co_yield New<WaitForSeconds>(0.1f);

    Time::SetTimeScale(3); // goats have time
    co_yield WalkAround();
    Time::SetTimeScale(1);
    TakePicture("the goat");
    co_yield New<WaitForSeconds>(0.1f);
    NavMesh::RemoveAllNavMeshData();
}

void Island::WriteName()
{
    auto* text = GetGameObject()->AddComponent<TextMesh>();
    auto* renderer = GetGameObject()->AddComponent<MeshRenderer>();
    renderer->SetMaterial(Font::GetDefault()->GetMaterial());
    text->SetFont(Font::GetDefault());
    text->SetFontSize(64);
    text->SetCharacterSize(0.12f);
    text->SetAnchor(TextAnchor::MiddleCenter);
    text->SetColor({0.2f, 0.1f, 0.05f, 1});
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
    renderer->SetColor({0.85f, 0.3f, 0.2f, 1});
}

void Island::OnGUI()
{
    GUI::Button({20, 20, 130, 30}, "Order a soup");
}

void Island::BuildPaths()
{
    const Bounds garden = {wall->GetPosition(), {14, 4, 9}};
    auto* sources = New<List<NavMeshBuildSource>>();
    for (const NavMeshBuildSource& source :
         *NavMeshBuilder::CollectSources(garden, ~0, NavMeshCollectGeometry::PhysicsColliders))
        sources->Add(source);
    auto* paths = New<NavMeshData>(0);
    NavMeshBuilder::UpdateNavMeshData(paths, NavMesh::GetSettingsByID(0), sources, garden);
    NavMesh::AddNavMeshData(paths);
}

IEnumerator* Island::WalkAround()
{
    const Vector3 start = goat->GetPosition(), meadow = wall->GetPosition() * 2 - start;
    auto* path = New<NavMeshPath>();
    NavMesh::CalculatePath(start, meadow, kAllAreas, path);
    Array<Vector3>* corners = path->GetCorners();
    float length = 0;
    for (uint32_t i = 0; i + 1 < corners->Length(); ++i)
        length += ((*corners)[i + 1] - (*corners)[i]).Length();
    Tell("To the meadow, a goat has to go %.0f feet, around a wall.", length);

    auto* walk = goat->GetGameObject()->AddComponent<NavMeshAgent>();
    walk->SetDestination(meadow);
    do
        co_yield nullptr;
    while (walk->GetPathPending() || walk->GetRemainingDistance() > 0.1f);
    const Vector3 away = goat->GetPosition() - meadow;
    Tell("It has %s.", std::hypot(away.x, away.z) < 0.2f ? "arrived" : "lost its way");
}

static const auto s_Island = Class<Island, MonoBehaviour>("Lanterns.Island")
                                 .Field("ground", &Island::ground)
                                 .Field("wall", &Island::wall)
                                 .Field("fire", &Island::fire)
                                 .Field("goat", &Island::goat)
                                 .Method("OnGUI", &Island::OnGUI);
} // namespace Lanterns
