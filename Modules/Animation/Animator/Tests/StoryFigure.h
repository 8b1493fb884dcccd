#pragma once

#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/ToldStory.h"

#include <array>
#include <cmath>

/// Whom stories animate: it has an arm with a hand, and a leg.
struct StoryFigure
{
    static constexpr const char* kPaths[] = {"", "arm", "arm/hand", "leg"};

    StoryFigure() : StoryFigure(Make()) {}
    explicit StoryFigure(GameObject& root) : root(root)
    {
        Transform& arm = root.GetTransform()->GetChild(0);
        parts = {root.GetTransform(), &arm, &arm.GetChild(0), &root.GetTransform()->GetChild(1)};
    }
    StoryFigure(const StoryFigure&) = delete;
    ~StoryFigure() { DestroyObjectImmediate(&root); }

    static GameObject& Make()
    {
        const auto add = [](const char* name, Transform* parent) -> GameObject&
        {
            GameObject& added = GameObjectSystem::MakeGameObject(name, Vector3f::kZero);
            added.GetTransform()->SetParent(parent);
            return added;
        };
        GameObject& root = add("figure", nullptr);
        add("hand", add("arm", root.GetTransform()).GetTransform());
        add("leg", root.GetTransform());
        return root;
    }

    GameObject& root;
    std::array<Transform*, std::size(kPaths)> parts;
};

/// What an onlooker sees of it.
struct StoryPose
{
    StoryPose() = default;
    explicit StoryPose(const StoryFigure& figure)
    {
        for (size_t i = 0; i < figure.parts.size(); ++i)
        {
            positions[i] = figure.parts[i]->GetLocalPosition();
            rotations[i] = figure.parts[i]->GetLocalRotation();
        }
    }

    void ApplyTo(const StoryFigure& figure) const
    {
        for (size_t i = 0; i < figure.parts.size(); ++i)
        {
            figure.parts[i]->SetLocalPosition(positions[i]);
            figure.parts[i]->SetLocalRotation(rotations[i]);
        }
    }
    /// How the other one differs, or nothing.
    std::string Compare(const StoryPose& other) const
    {
        for (size_t i = 0; i < positions.size(); ++i)
        {
            const Vector3f &a = positions[i], &b = other.positions[i];
            const Quaternionf &p = rotations[i], &q = other.rotations[i];
            char line[400];
            snprintf(line, sizeof(line), "%s is at (%g %g %g), not (%g %g %g), turned (%g %g %g %g), not (%g %g %g %g)",
                     StoryFigure::kPaths[i], b.x, b.y, b.z, a.x, a.y, a.z, q.x, q.y, q.z, q.w, p.x, p.y, p.z, p.w);
            if (!(Magnitude(a - b) < 2e-3F && std::fabs(Dot(p, q)) > 1 - 1e-5F))
                return line;
        }
        return "";
    }

    std::array<Vector3f, std::size(StoryFigure::kPaths)> positions;
    std::array<Quaternionf, std::size(StoryFigure::kPaths)> rotations;
};

/// Moves some of the parts, or all of them, within a time that no frame ends at.
inline void AddStoryCurves(AnimationClip& clip, ToldStory& story, bool movesAll, bool movesRoot = false)
{
    const float length = 0.137F * float(1 + story.Pick(12));
    const auto pickVector = [&]
    {
        const auto pick = [&] { return 0.5F * float(story.Pick(9)) - 2; };
        const float x = pick(), y = pick();
        return Vector3f(x, y, pick());
    };
    for (const char* path : StoryFigure::kPaths)
    {
        if (!*path && !movesRoot)
            continue;
        if (movesAll || story.Pick(3) != 0)
        {
            AnimationCurveVec3 curve;
            curve.AddKey({0, pickVector()});
            if (story.Pick(4) != 0)
                curve.AddKey({length, pickVector()});
            clip.AddPositionCurve(curve, path);
        }
        if (movesAll || story.Toss())
        {
            AnimationCurveQuat curve;
            curve.AddKey({0, EulerToQuaternion(pickVector())});
            curve.AddKey({length, EulerToQuaternion(pickVector())});
            clip.AddRotationCurve(curve, path);
        }
    }
}
