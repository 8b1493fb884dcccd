#include "Modules/Cloth/Cloth.h"
#include "Modules/Cloth/SimulatedCloth.h"
#include "Modules/Cloth/Tests/ClothFrame.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/ClothModuleInterface.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoryCast.h"

#include <vector>

// Two curtains hang from rails, with something in their way, while all of it moves and changes. In the end they hang
// as if they had been made like that. There always is some wind downwards:
// without weight or wind they could rest anywhere.

namespace
{
/// The upper edge lies at y = 0, the cloth behind z = 0.
Mesh& MakeCurtain(int columns, int rows, float height)
{
    std::vector<Vector3f> positions;
    std::vector<uint16_t> triangles;
    for (int row = 0; row <= rows; ++row)
        for (int column = 0; column <= columns; ++column)
        {
            const auto corner = uint16_t(positions.size()), below = uint16_t(corner + columns + 1);
            positions.emplace_back(float(column) / float(columns) - 0.5F, -height * float(row) / float(rows), 0.0F);
            if (row < rows && column < columns)
                for (const int place : {int(corner), corner + 1, int(below), int(below), corner + 1, below + 1})
                    triangles.push_back(uint16_t(place));
        }
    const std::vector<Vector3f> normals(positions.size(), Vector3f(0, 0, -1));
    const std::vector<BoneWeights4> weights(positions.size(), {{1, 0, 0, 0}, {0, 0, 0, 0}});
    Mesh& mesh = *Mesh::Create();
    mesh.SetVertices(positions.data(), positions.size());
    mesh.SetNormals(normals.data(), normals.size());
    mesh.SetIndices(triangles.data(), triangles.size(), 0, kPrimitiveTriangles);
    mesh.SetBoneWeights4(weights.data(), weights.size());
    mesh.SetBindposes(&Matrix4x4f::identity, 1);
    return mesh;
}

// A stage holds the rail, a ball, a pole and the curtain itself, in this order.
Transform& GetStage(const Cloth& cloth)
{
    return *cloth.GetTransform().GetParent();
}
Transform& GetRail(const Cloth& cloth)
{
    return GetStage(cloth).GetChild(0);
}
SphereCollider& GetBall(const Cloth& cloth)
{
    return *GetStage(cloth).GetChild(1).GetGameObject().GetComponent<SphereCollider>();
}
CapsuleCollider& GetPole(const Cloth& cloth)
{
    return *GetStage(cloth).GetChild(2).GetGameObject().GetComponent<CapsuleCollider>();
}
SkinnedMeshRenderer& GetRenderer(const Cloth& cloth)
{
    return *cloth.GetGameObject().GetComponent<SkinnedMeshRenderer>();
}

void SetPins(Cloth& cloth, int value);

/// Gives the cloth a curtain's mesh, whose upper edge is fixed.
void SetCurtain(Cloth& cloth, int value)
{
    static const auto getMesh = [](int index) -> Mesh&
    {
        static PPtr<Mesh> meshes[3];
        if (!meshes[index])
            meshes[index] = PPtr<Mesh>(&MakeCurtain(index == 2 ? 4 : 6, index == 2 ? 3 : 6, index == 1 ? 0.7F : 1.0F));
        return *meshes[index];
    };
    GetRenderer(cloth).SetMesh(PPtr<Mesh>(&getMesh(value)));
    SetPins(cloth, 0);
}

/// Fixes the whole upper edge or every other particle of it, or fixes it while all others may go only so far.
void SetPins(Cloth& cloth, int value)
{
    const Mesh& mesh = *GetRenderer(cloth).GetMesh();
    const int columns = mesh.GetVertexCount() == 49 ? 6 : 4;
    std::vector<ClothConstrainCoefficients> coefficients(mesh.GetVertexCount());
    for (int i = 0; i <= columns; ++i)
        if (value != 1 || i % 2 == 0)
            coefficients[i].maxDistance = 0;
    if (value == 2)
        for (size_t i = size_t(columns) + 1; i < coefficients.size(); ++i)
            coefficients[i].maxDistance = 0.15F;
    cloth.SetCoefficients(coefficients);
}

/// Whoever is flung about could come to rest behind the pole, or over it.
void ForgetMotion(Cloth& cloth)
{
    if (cloth.GetSimulated())
        cloth.GetSimulated()->ClearTransformMotion();
}

template <auto kSetting, class... Values>
void Set(Cloth& cloth, int value, Values... values)
{
    ClothSettings settings = cloth.GetSettings();
    const std::common_type_t<Values...> choices[] = {values...};
    settings.*kSetting = choices[value];
    cloth.SetSettings(settings);
}

const Vector3f kScales[] = {{1, 1, 1}, {2, 2, 2}, {0.5F, 0.5F, 0.5F}, {1, 1.5F, 1}, {-1, 1, 1}, {0, 0, 0}};

const StoryProperty<Cloth> kProperties[] = {
    {"place", 4,
     [](Cloth& c, int v)
     {
         GetStage(c).SetLocalPosition(Vector3f(float(v * v), float(v), 0));
         ForgetMotion(c);
     }},
    {"rotation", 4,
     [](Cloth& c, int v)
     {
         GetStage(c).SetLocalRotation(EulerToQuaternion({0, float(v), 0}));
         ForgetMotion(c);
     }},
    {"scale", int(std::size(kScales)),
     [](Cloth& c, int v)
     {
         GetStage(c).SetLocalScale(kScales[v]);
         if (c.GetSimulated())
             c.GetSimulated()->SettingsChanged(true); // it keeps its size until it is made anew
     }},
    {"rail", 3, [](Cloth& c, int v) { GetRail(c).SetLocalPosition(Vector3f(0, 0.03F, 0.03F) * float(v)); }},
    {"mesh", 3, &SetCurtain, true},
    {"pins", 3, &SetPins},
    {"visibility", 2, [](Cloth& c, int v) { GetRenderer(c).SetUpdateWhenOffscreen(v == 0); }},
    {"state", 4, [](Cloth& c, int v) { v < 2 ? c.SetEnabled(v == 0) : c.SetEnabledFading(v == 2, 0.3F); }},
    {"wind", 3,
     [](Cloth& c, int v) {
         c.SetExternalAcceleration({0, -4, -0.5F - float(v)});
     }},
    {"weight", 2, [](Cloth& c, int v) { c.SetUseGravity(v == 0); }},
    {"frequency", 2, [](Cloth& c, int v) { Set<&ClothSettings::solverFrequency>(c, v, 120.0F, 60.0F); }},
    {"virtual particles", 2, [](Cloth& c, int v) { c.SetUseVirtualParticles(v == 0); }},
    {"tethers", 2, [](Cloth& c, int v) { Set<&ClothSettings::useTethers>(c, v, true, false); }},
    {"ball", 3,
     [](Cloth& c, int v) {
         GetBall(c).GetTransform().SetLocalPosition({0, -0.5F, 0.7F - 0.2F * float(v)});
     }},
    {"size of the ball", 2, [](Cloth& c, int v) { GetBall(c).SetRadius(0.3F + 0.1F * float(v)); }},
    {"pole", 3,
     [](Cloth& c, int v) {
         GetPole(c).GetTransform().SetLocalPosition({0, -0.8F, 0.7F - 0.2F * float(v)});
     }},
    {"obstacles", 3,
     [](Cloth& c, int v)
     {
         const ClothSphereColliderPair ball = {PPtr<SphereCollider>(&GetBall(c)), {}};
         const PPtr<CapsuleCollider> pole(&GetPole(c));
         c.SetSphereColliders({&ball, v == 2 ? 0u : 1u});
         c.SetCapsuleColliders({&pole, v == 1 ? 0u : 1u});
     }},
};

struct ClothStoriesTest : testing::Test, RenderingSystem
{
    using Curtains = StoryCast<Cloth, std::size(kProperties)>;

    ClothStoriesTest()
    {
        StartPhysics();
        GetClothModuleInterface()->SetGravity({0, -9.81F, 0});
    }
    ~ClothStoriesTest()
    {
        DestroyGameObjects();
        DestroyAllObjects();
        StopPhysics();
    }

    static Cloth& AddCurtain()
    {
        Transform& stage = *MakeGameObject("Stage", {}).GetTransform();
        const auto addPart = [&](const char* name) -> GameObject&
        {
            GameObject& part = MakeGameObject(name, {});
            part.GetTransform()->SetParent(&stage);
            return part;
        };
        GameObject& rail = addPart("Rail");
        Add<SphereCollider>(addPart("Ball"));
        auto& pole = Add<CapsuleCollider>(addPart("Pole"));
        pole.SetDirection(0);
        pole.SetHeight(3);
        pole.SetRadius(0.2F);
        auto& renderer = Add<SkinnedMeshRenderer>(addPart("Curtain"));
        renderer.SetBones({PPtr<Transform>(rail.GetTransform())});
        renderer.SetRootBone(PPtr<Transform>(&stage));
        auto& cloth = Add<Cloth>(renderer.GetGameObject());
        ClothSettings settings;
        settings.damping = 0.4F;
        settings.friction = 0;
        settings.bendingStiffness = 1; // or pleats stay
        settings.sleepThreshold = 0.001F;
        cloth.SetSettings(settings);
        return cloth;
    }

    /// The vertices as they are drawn.
    static std::vector<Vector3f> GetVertices(const Cloth& cloth)
    {
        Mesh& mesh = *Mesh::Create();
        GetRenderer(cloth).BakeMesh(mesh, true);
        std::vector<Vector3f> vertices;
        const auto positions = mesh.GetSharedMeshData().vertices.GetChannelData<Vector3f>(kChannelPosition);
        for (uint32_t i = 0; i < mesh.GetVertexCount(); ++i)
            vertices.push_back(cloth.GetTransform().TransformPoint(positions[i]));
        DestroyObjectImmediate(&mesh);
        return vertices;
    }

    /// Returns the places of all particles when nothing moves any more, or after two minutes.
    static std::vector<Vector3f> ComeToRest(Curtains& curtains)
    {
        for (auto& curtain : curtains.members)
            GetRenderer(*curtain.owner).SetUpdateWhenOffscreen(true);
        std::vector<Vector3f> before, vertices;
        for (int i = 0; i < 60 && (before.empty() || !FindDifference(vertices, before, 0.001F).empty()); ++i)
        {
            before = std::exchange(vertices, {});
            Run(100);
            for (auto& curtain : curtains.members)
                for (const Vector3f& vertex : GetVertices(*curtain.owner))
                    vertices.push_back(vertex);
        }
        return vertices;
    }

    static void DestroyAll(Curtains& curtains)
    {
        for (auto& curtain : curtains.members)
            DestroyObjectImmediate(&GetStage(*curtain.owner).GetGameObject());
    }

    static std::string FindDifference(const std::vector<Vector3f>& places, const std::vector<Vector3f>& expected,
                                      float tolerance)
    {
        if (places.size() != expected.size())
            return "other vertices";
        for (size_t i = 0; i < places.size(); ++i)
            if (const Vector3f& a = places[i], &b = expected[i]; !(Magnitude(a - b) < tolerance))
                return core::Format("vertex %zu is at %.2f %.2f %.2f, not %.2f %.2f %.2f", i, a.x, a.y, a.z, b.x, b.y,
                                    b.z)
                    .c_str();
        return "";
    }

    /// Clones begin where the bones have them, as new ones do.
    static void ReplaceByClones(Curtains& curtains)
    {
        for (auto& curtain : curtains.members)
        {
            GameObject& stage = GetStage(*curtain.owner).GetGameObject();
            const auto& clone = *CloneObject(stage);
            DestroyObjectImmediate(&stage);
            curtain.owner = clone.GetTransform()->GetChild(3).GetGameObject().GetComponent<Cloth>();
        }
    }

    static std::string FindTear(const Curtains& curtains)
    {
        for (const auto& curtain : curtains.members)
        {
            const Cloth& cloth = *curtain.owner;
            if (!GetRenderer(cloth).GetUpdateWhenOffscreen())
                continue; // nobody sees it
            const Mesh& mesh = *GetRenderer(cloth).GetMesh();
            const std::vector<Vector3f> vertices = GetVertices(cloth);
            const AABB bounds = GetRenderer(cloth).GetWorldAABB();
            const auto fromMesh = mesh.GetSharedMeshData().vertices.GetChannelData<Vector3f>(kChannelPosition);
            for (size_t i = 0; i < vertices.size(); ++i)
            {
                if (!IsFinite(vertices[i]))
                    return "a vertex is lost";
                if (!(bounds.SqrDistance(vertices[i]) < 0.0001F))
                    return core::Format("vertex %zu would vanish at the edge of the picture", i).c_str();
                const Vector3f place = GetRail(cloth).TransformPoint(fromMesh[i]);
                if (cloth.GetCoefficients()[i].maxDistance == 0 && !(Magnitude(vertices[i] - place) < 0.001F))
                    return core::Format("vertex %zu has left its pin", i).c_str();
            }
        }
        return "";
    }

    static std::string Tell(ToldStory& story)
    {
        constexpr float kTolerance = 0.2F; // edges curl either way
        Curtains curtains{"curtain", kProperties, 2};
        curtains.MakeAll(&AddCurtain);
        constexpr int kFrames[] = {0, 1, 5, 40};
        std::string fault;
        while (fault.empty() && story.NextStep())
        {
            curtains.Change(story);
            const int frames = story.Pick(kFrames), fixedSteps = story.Pick(3);
            story.Tell("%d frames, of %d steps each", frames, fixedSteps);
            Run(frames, fixedSteps);
            if (story.Pick(3) == 0)
            {
                story.Tell("while it moves:");
                RunClothFrame(fixedSteps, [&] { curtains.Change(story); });
                Run(1, fixedSteps); // it is seen a frame later
            }
            fault = frames ? FindTear(curtains) : "";
            if (story.Pick(8) == 0)
            {
                story.Tell("clones take over");
                Run(20); // clones know nothing of fading
                ReplaceByClones(curtains);
            }
        }
        const std::vector<Vector3f> places = fault.empty() ? ComeToRest(curtains) : std::vector<Vector3f>();
        DestroyAll(curtains);
        if (!fault.empty())
            return fault;
        curtains.MakeAll(&AddCurtain);
        fault = FindDifference(places, ComeToRest(curtains), kTolerance);
        DestroyAll(curtains);
        return fault;
    }

    static void Run(int frames, int fixedSteps = 1)
    {
        for (int i = 0; i < frames; ++i)
            RunClothFrame(fixedSteps);
    }
};
} // namespace

TEST_F(ClothStoriesTest, CurtainsHangAsIfTheyWereNew)
{
    TellStories({.count = 10, .length = 12}, &Tell);
}
