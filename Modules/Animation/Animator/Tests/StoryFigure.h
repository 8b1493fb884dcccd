/*
 * Gives random tests a small figure to animate, a record of its pose to compare, and random curves
 * for its clips. StoryFigure gathers the transforms of its subtree once, when it is made, and
 * StoryPose stores their local positions and rotations in the same order, without scale. Poses are
 * matched by index, so both figures have to be built alike. AddStoryCurves draws its numbers from
 * the story and addresses the limbs by the figure's paths.
 */
#pragma once

#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/ToldStory.h"

#include <cmath>
#include <vector>

/// Whom stories animate: it has an arm with a hand, and a leg. It may have more.
struct StoryFigure
{
    static constexpr const char* kPaths[] = {"", "arm", "arm/hand", "leg"};

    StoryFigure() : StoryFigure(Make()) {}
    // Takes over the root, which the destructor destroys. Parts added to it later are not in the
    // list.
    explicit StoryFigure(GameObject& root) : root(root)
    {
        for (const GameObject* part : GetSubtree(root))
            parts.push_back(part->GetTransform());
    }
    // Two copies would destroy the same root.
    StoryFigure(const StoryFigure&) = delete;
    ~StoryFigure() { DestroyObjectImmediate(&root); }

    static GameObject& Make()
    {
        GameObject& root = GameObjectSystem::MakeGameObject("figure", Vector3f::kZero);
        AddLimbs(root);
        return root;
    }
    static void AddLimbs(GameObject& root)
    {
        const auto add = [](const char* name, Transform* parent) -> GameObject&
        {
            GameObject& added = GameObjectSystem::MakeGameObject(name, Vector3f::kZero);
            added.GetTransform()->SetParent(parent);
            return added;
        };
        add("hand", add("arm", root.GetTransform()).GetTransform());
        add("leg", root.GetTransform());
    }

    GameObject& root;
    std::vector<Transform*> parts; // all, the root first
};

/// The pose of a figure, as an onlooker sees it.
struct StoryPose
{
    StoryPose() = default;
    explicit StoryPose(const StoryFigure& figure)
    {
        for (const Transform* part : figure.parts)
            parts.push_back({part->GetName(), part->GetLocalPosition(), part->GetLocalRotation()});
    }

    void ApplyTo(const StoryFigure& figure) const
    {
        // The figure needs at least as many parts as the pose; an empty pose changes nothing.
        for (size_t i = 0; i < parts.size(); ++i)
        {
            figure.parts[i]->SetLocalPosition(parts[i].position);
            figure.parts[i]->SetLocalRotation(parts[i].rotation);
        }
    }
    /// How the other one differs, or nothing.
    std::string Compare(const StoryPose& other) const
    {
        for (size_t i = 0; i < parts.size(); ++i)
        {
            const Vector3f &a = parts[i].position, &b = other.parts[i].position;
            const Quaternionf &p = parts[i].rotation, &q = other.parts[i].rotation;
            // A quaternion and its negative are the same turn, hence the absolute value. The dot
            // is the cosine of half the angle, so 1 - 1e-5 lets about 0.009 radians pass, or half
            // a degree. A NaN fails its comparison and so counts as a difference.
            if (Magnitude(a - b) < 2e-3F && std::fabs(Dot(p, q)) > 1 - 1e-5F)
                continue;
            char line[400];
            // The other pose is worded as what is and this one as what should be, so this is
            // called on the expected pose.
            snprintf(line, sizeof(line), "%s is at (%g %g %g), not (%g %g %g), turned (%g %g %g %g), not (%g %g %g %g)",
                     parts[i].name.c_str(), b.x, b.y, b.z, a.x, a.y, a.z, q.x, q.y, q.z, q.w, p.x, p.y, p.z, p.w);
            return line;
        }
        return "";
    }

    struct Part
    {
        std::string name;
        Vector3f position;
        Quaternionf rotation;
    };
    std::vector<Part> parts;
};

/// Moves some of the parts, or all of them, within a time that no frame ends at.
inline void AddStoryCurves(AnimationClip& clip, ToldStory& story, bool movesAll, bool movesRoot = false)
{
    // From 0.137 to 1.644; a pick of 4 gives 5 * 0.137 = 0.685.
    const float length = 0.137F * float(1 + story.Pick(12));
    const auto pickVector = [&]
    {
        // Half steps from -2, at a pick of 0, to 2, at a pick of 8.
        const auto pick = [&] { return 0.5F * float(story.Pick(9)) - 2; };
        // Drawn in statements of their own, since C++ leaves open in which order arguments are
        // evaluated, and the same picks could end up in other components.
        const float x = pick(), y = pick();
        return Vector3f(x, y, pick());
    };
    for (const char* path : StoryFigure::kPaths)
    {
        // The empty path stands for the root, which stays unmoved unless the caller asks for it.
        if (!*path && !movesRoot)
            continue;
        // With movesAll nothing is picked here. Otherwise a limb gets this curve two times in
        // three, and a clip may end up without any curve.
        if (movesAll || story.Pick(3) != 0)
        {
            AnimationCurveVec3 curve;
            curve.AddKey({0, pickVector()});
            // One time in four a single key is left, so the position stays constant.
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
