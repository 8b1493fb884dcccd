/*
 * Fills a scene with moving things, or loads and unloads one, and logs a time in seconds before it
 * quits. Stage picks its content in Start from the command line and then measures the mean frame
 * in Update, while Turner, Floater, the physics or an animation keep the picture changing. For the
 * animated figures, MakeTube, GetBonePath, MakeSway and PlaceFigures have to agree on the number
 * of bones, their spacing and their names. Opening and Traveller work without Stage: one measures
 * the time to the first picture, the other the longest single frame.
 */
#include "ScriptClasses/Animation.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"

#include <chrono>
#include <cmath>
#include <numbers>
#include <string>

// What a frame costs that shows something: "-scene" tells what.

namespace Scenes
{
using namespace QuarnEngine;

// The angle is in radians. A quaternion holds half of it: a half turn, pi, gives about {0, 1, 0,
// 0}. Sine and cosine of the same angle keep its length at 1.
Quaternion TurnAroundY(float angle)
{
    return {0, std::sin(angle / 2), 0, std::cos(angle / 2)};
}

struct Turner : MonoBehaviour
{
    // A fixed step for each frame, whatever time has passed, so each frame has a change to show.
    void Update() { GetTransform()->SetLocalRotation(TurnAroundY(m_Angle += 0.02F)); }

private:
    float m_Angle = 0;
};

struct Floater : MonoBehaviour
{
    // The place is kept because Update sets the position outright: x swings by 0.3 around it, and
    // no error adds up.
    void Start() { m_Place = GetTransform()->GetLocalPosition(); }
    void Update()
    {
        m_Phase += 0.05F;
        GetTransform()->SetLocalPosition({m_Place.x + std::sin(m_Phase) * 0.3F, m_Place.y, m_Place.z});
    }

private:
    Vector3 m_Place;
    float m_Phase = 0;
};

constexpr int32_t kBoneCount = 30, kSides = 32;

/// A tube along its bones, which stand on each other.
Mesh* MakeTube()
{
    constexpr float kHeight = 2, kRadius = 0.25F;
    constexpr int32_t kVertexCount = (kBoneCount + 1) * kSides;
    std::vector<Vector3> places, normals;
    std::vector<int32_t> triangles;
    auto* weights = Array<BoneWeight>::New(kVertexCount);
    for (int32_t ring = 0; ring <= kBoneCount; ++ring)
        for (int32_t side = 0; side < kSides; ++side)
        {
            const float angle = float(side) / kSides * 2 * std::numbers::pi_v<float>;
            normals.push_back({std::cos(angle), 0, std::sin(angle)});
            places.push_back(
                {normals.back().x * kRadius, float(ring) / kBoneCount * kHeight, normals.back().z * kRadius});
            BoneWeight& weight = (*weights)[ring * kSides + side];
            // Each ring hangs half on its own bone and half on the one below: ring 5 on bones 5
            // and 4. At the ends both halves fall on one bone, ring 0 on bone 0 and ring 30 on
            // bone 29, so the weights still add up to 1.
            weight.weights[0] = weight.weights[1] = 0.5F;
            weight.bones[0] = std::min(ring, kBoneCount - 1);
            weight.bones[1] = std::max(ring - 1, 0);
            if (ring == kBoneCount)
                continue;
            // Two triangles for each side, up to the ring above, which the top ring lacks. `next`
            // wraps from side 31 to 0 and closes the tube. The first side of ring 0 gives 0, 32, 1
            // and 1, 32, 33.
            const int32_t next = (side + 1) % kSides, first = ring * kSides;
            for (const int32_t corner : {first + side, first + side + kSides, first + next, first + next,
                                         first + side + kSides, first + next + kSides})
                triangles.push_back(corner);
        }
    auto* tube = New<Mesh>("tube");
    tube->SetVertices(places);
    tube->SetNormals(normals);
    tube->SetTriangles(triangles);
    tube->SetBoneWeights(weights);
    auto* poses = Array<Matrix4x4>::New(kBoneCount);
    for (int32_t bone = 0; bone < kBoneCount; ++bone)
    {
        Matrix4x4 toBone;
        // Moves the foot of the bone to the origin: bone 15 stands at a height of 1, so it gets
        // -1. The heights have to match the steps of 2.0F / kBoneCount in PlaceFigures, or the
        // tube is bent out of shape at rest.
        toBone.m[13] = -float(bone) / kBoneCount * kHeight;
        (*poses)[bone] = toBone;
    }
    tube->SetBindPoses(poses);
    return tube;
}

// Bone 2 is "bone/bone/bone". This mirrors the chain of PlaceFigures, where each bone is named
// "bone" and is the child of the one before.
std::string GetBonePath(int32_t bone)
{
    return bone == 0 ? "bone" : GetBonePath(bone - 1) + "/bone";
}

AnimationClip* MakeSway()
{
    auto* sway = New<AnimationClip>("sway");
    sway->SetLegacy(true);
    sway->SetWrapMode(WrapMode::kLoop);
    for (int32_t bone = 0; bone < kBoneCount; ++bone)
    {
        const std::pair<const char*, float> kParts[] = {{"x", 0}, {"y", 0}, {"z", 0.03F}, {"w", 1}};
        for (const auto& [part, value] : kParts)
        {
            // Only z changes its sign, from 0.03 to -0.03 and back. If w were negated as well, the
            // quaternion would mean the same rotation and nothing would sway. A z of 0.03 is about
            // 0.06 radians; as the bones are nested, 30 of them add up to about 1.8 at the tip.
            // The first and last keys are equal, so the loop has no jump.
            const float end = part[0] == 'w' ? value : -value;
            sway->SetCurve<Transform>(
                GetBonePath(bone), std::string("m_LocalRotation.") + part,
                New<AnimationCurve>(std::initializer_list<Keyframe>{{0, value}, {1, end}, {2, value}}));
        }
    }
    return sway;
}

struct Stage : MonoBehaviour
{
    void Start()
    {
        const std::string scene = Application::GetCommandLineValue("scene");
        if (scene == "cubes")
            Place(cube, 10'000, 100,
                  [](GameObject* copy, int32_t i)
                  {
                      if (i % 2)
                          copy->AddComponent<Turner>();
                  });
        else if (scene == "sprites")
            Place(sprite, 10'000, 100, [](GameObject* copy, int32_t) { copy->AddComponent<Floater>(); });
        else if (scene == "boxes")
            DropBoxes();
        else
            PlaceFigures();
    }

    void Update()
    {
        const float now = Time::GetRealtimeSinceStartup();
        const int32_t frame = Time::GetFrameCount();
        if (frame < 30)
        {
            m_Start = now;
            m_FirstFrame = frame;
        }
        else if (m_LastFrame != 0 ? frame == m_LastFrame : now - m_Start > 3)
        {
            Debug::Log("seconds a frame: " + std::to_string(double(now - m_Start) / (frame - m_FirstFrame) * 1e6) +
                       "e-6");
            Application::Quit();
        }
    }

    GameObject* cube = nullptr;
    GameObject* sprite = nullptr;
    GameObject* box = nullptr;
    GameObject* figure = nullptr;

private:
    /// As a square that fills the picture.
    template <class Prepare>
    void Place(GameObject* original, int32_t count, int32_t columns, const Prepare& prepare)
    {
        for (int32_t i = 0; i < count; ++i)
        {
            // Centres the square on the origin: with 100 columns, copy 0 lies at -50, -50 and copy
            // 9999 at 49, 49.
            const Vector3 place = {float(i % columns - columns / 2), float(i / columns - columns / 2), 0};
            GameObject* const copy = Object::Instantiate(original, place, {0, 0, 0, 1});
            copy->SetActive(true);
            prepare(copy, i);
        }
    }

    /// Every frame has a step of the physics, and is measured while they fall and come to rest.
    void DropBoxes()
    {
        Time::SetCaptureDeltaTime(0.02F);
        m_LastFrame = 180;
        constexpr int32_t kSide = 10;
        for (int32_t i = 0; i < 2000; ++i)
        {
            // Layers of 10 by 10 boxes, 2 apart in height, 20 of them from -30 to 8. The
            // remainders of 7 and 3 shift the boxes a little, so they do not stand exactly above
            // each other: box 1234 starts at about -1.8, -6, 4.6.
            const Vector3 place = {float(i % kSide) * 1.5F + float(i % 7) * 0.1F - 8,
                                   float(i / (kSide * kSide)) * 2 - 30,
                                   float(i / kSide % kSide) * 1.5F + float(i % 3) * 0.1F};
            Object::Instantiate(box, place, {0, 0, 0, 1})->SetActive(true);
        }
    }

    // Completes the original first, with bones, mesh and Animation, and copies it afterwards, so
    // that the copies are made from a finished figure. The clip is made once and shared by all
    // 300.
    void PlaceFigures()
    {
        auto* bones = Array<Transform*>::New(kBoneCount);
        Transform* parent = figure->GetTransform();
        for (int32_t i = 0; i < kBoneCount; ++i)
        {
            Transform* const bone = New<GameObject>("bone")->GetTransform();
            bone->SetParent(parent, false);
            bone->SetLocalPosition({0, i == 0 ? 0 : 2.0F / kBoneCount, 0});
            parent = (*bones)[i] = bone;
        }
        auto* skin = figure->GetComponent<SkinnedMeshRenderer>();
        skin->SetSharedMesh(MakeTube());
        skin->SetBones(bones);
        figure->AddComponent<Animation>();
        AnimationClip* const sway = MakeSway();
        Place(figure, 300, 20,
              [&](GameObject* copy, int32_t i)
              {
                  copy->GetTransform()->SetLocalScale({3, 3, 3});
                  // Replaces the place given by Place, as the figures need more room: 5 between
                  // columns and 6 between the 15 rows.
                  copy->GetTransform()->SetLocalPosition({float(i % 20 - 10) * 5, float(i / 20 - 8) * 6, 0});
                  auto* player = copy->GetComponent<Animation>();
                  player->AddClip(sway, "sway");
                  player->Play("sway");
              });
    }

    float m_Start = 0;
    int32_t m_FirstFrame = 0;
    int32_t m_LastFrame = 0; ///< 0: the time decides
};

/// Tells how long the player has waited for the first picture. "-begun" is when the process was started.
struct Opening : MonoBehaviour
{
    void Update()
    {
        // std::exchange returns the old value, so the first Update only sets the flag. The second
        // one reports, when the first frame is over.
        if (!std::exchange(m_IsSeen, true))
            return;
        // "-begun" has to be in seconds of this same clock, whose zero is not that of the
        // calendar.
        const std::chrono::duration<double> now = std::chrono::steady_clock::now().time_since_epoch();
        Debug::Log("seconds a frame: " +
                   std::to_string(now.count() - std::stod(Application::GetCommandLineValue("begun"))));
        Application::Quit();
    }

private:
    bool m_IsSeen = false;
};

/// Comes through the same town a few times, and tells the longest frame on the way.
struct Traveller : MonoBehaviour
{
    void Update()
    {
        const float now = Time::GetRealtimeSinceStartup();
        // The first 30 frames are left out. That also skips the very first difference, which would
        // count from 0, as `m_Last` is not yet set.
        if (Time::GetFrameCount() > kStepLength)
            m_Longest = std::max(m_Longest, now - m_Last);
        m_Last = now;
        // While the scene is still loading or unloading, the end of the step is kept 30 frames
        // ahead, so the frames after it are watched as well.
        if (m_Way && !m_Way->IsDone())
            m_StepEnd = Time::GetFrameCount() + kStepLength;
        if (Time::GetFrameCount() < m_StepEnd)
            return;
        // The count is raised before the branches: steps 1, 3 and 5 load the town, 2, 4 and 6
        // unload it, and the seventh time the result is logged.
        if (m_Step++ == kTowns * 2)
        {
            Debug::Log("seconds a frame: " + std::to_string(m_Longest));
            Application::Quit();
        }
        else
        {
            m_Way = m_Step % 2 ? SceneManager::LoadSceneAsync("Town", true)
                               : SceneManager::UnloadSceneAsync(SceneManager::GetSceneByName("Town"));
        }
    }

private:
    static constexpr int32_t kTowns = 3, kStepLength = 30; // frames
    float m_Last = 0, m_Longest = 0;
    int32_t m_Step = 0, m_StepEnd = kStepLength;
    AsyncOperation* m_Way = nullptr;
};

static const auto s_Turner = Class<Turner, MonoBehaviour>("Scenes.Turner");
static const auto s_Floater = Class<Floater, MonoBehaviour>("Scenes.Floater");
// The only class here with registered fields: Start reads the one its scene needs, so that one has
// to be set before.
static const auto s_Stage = Class<Stage, MonoBehaviour>("Scenes.Stage")
                                .Field("cube", &Stage::cube)
                                .Field("sprite", &Stage::sprite)
                                .Field("box", &Stage::box)
                                .Field("figure", &Stage::figure);
static const auto s_Opening = Class<Opening, MonoBehaviour>("Scenes.Opening");
static const auto s_Traveller = Class<Traveller, MonoBehaviour>("Scenes.Traveller");
} // namespace Scenes
