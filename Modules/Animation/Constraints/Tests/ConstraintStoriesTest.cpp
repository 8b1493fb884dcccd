#include "Modules/Animation/Constraints/AimConstraint.h"
#include "Modules/Animation/Constraints/ConstraintManager.h"
#include "Modules/Animation/Constraints/LookAtConstraint.h"
#include "Modules/Animation/Constraints/ParentConstraint.h"
#include "Modules/Animation/Constraints/PositionConstraint.h"
#include "Modules/Animation/Constraints/RotationConstraint.h"
#include "Modules/Animation/Constraints/ScaleConstraint.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/ToldStory.h"

#include <gtest/gtest.h>

#include <algorithm>

// Transforms that constraints tie to each other, while everything about them changes. In each frame they come to where
// their copies do, which know nothing of what was before.

namespace
{
constexpr int kCount = 7;

/// A mobile whose parts follow only those before them, and have only those above them. Nobody thus waits for himself.
struct Mobile
{
    Mobile() : root(&AnimationSystem::MakeGameObject("root", Vector3f::kZero))
    {
        for (int i = 0; i < kCount; ++i)
            parts[i] = &AddPart(i);
    }
    ~Mobile() { DestroyObjectImmediate(root); }
    Mobile(const Mobile&) = delete;

    GameObject& AddPart(int i) const
    {
        GameObject& part = AnimationSystem::MakeGameObject(
            std::to_string(i).c_str(), Vector3f(float(i) * 1.13F, float(i % 3) * 0.87F, float(i) * 0.19F));
        part.GetTransform()->SetParent(root->GetTransform());
        return part;
    }

    /// Null for the first one.
    Transform* PickSource(ToldStory& story, int part) const
    {
        return part ? parts[story.Pick(part)]->GetTransform() : nullptr;
    }

    void Change(ToldStory& story);
    void ChangeConstraint(ToldStory& story, int index, IConstraint& constraint) const;
    void AddConstraint(ToldStory& story, int index) const;
    void Replace(int index);

    GameObject* root;
    GameObject* parts[kCount];
};

/// Hardly ever the same twice.
Vector3f PickVector(ToldStory& story)
{
    const auto pick = [&] { return float(story.Pick(2001)) / 1000 - 1; };
    const float x = pick(), y = pick();
    return {x, y, pick()};
}

template <class T>
IConstraint& Add(GameObject& part)
{
    return AnimationSystem::Add<T>(part);
}
constexpr IConstraint& (*kConstraintKinds[])(GameObject&) = {&Add<PositionConstraint>, &Add<RotationConstraint>,
                                                             &Add<ScaleConstraint>,    &Add<AimConstraint>,
                                                             &Add<LookAtConstraint>,   &Add<ParentConstraint>};

void Mobile::AddConstraint(ToldStory& story, int index) const
{
    // What aims at its own place may look anywhere, and another constraint may have taken it there.
    parts[index]->GetTransform()->SetLocalPosition(PickVector(story) * 2);
    IConstraint& constraint = story.Pick(kConstraintKinds)(*parts[index]);
    if (Transform* source = PickSource(story, index))
        constraint.AddSource({PPtr<Transform>(source), 1});
    constraint.SetActive(true);
}

/// Puts another object there with the same name and place, which nobody follows yet.
void Mobile::Replace(int index)
{
    Transform& old = *parts[index]->GetTransform();
    while (old.GetChildCount())
        old.GetChild(0).SetParent(root->GetTransform());
    DestroyObjectImmediate(parts[index]);
    parts[index] = &AddPart(index);
}

void Mobile::ChangeConstraint(ToldStory& story, int index, IConstraint& constraint) const
{
    const int value = story.Pick(4);
    const auto tell = [&](const char* what) { story.Tell("%s of %d's constraint: %d", what, index, value); };
    const int32_t count = int32_t(constraint.GetSources().size());
    auto* single = dynamic_object_cast<SingleValueConstraint>(&constraint);
    auto* parent = dynamic_object_cast<ParentConstraint>(&constraint);
    auto* aim = dynamic_object_cast<AimConstraint>(&constraint);
    auto* lookAt = dynamic_object_cast<LookAtConstraint>(&constraint);
    switch (story.Pick(12))
    {
    case 11:
    {
        tell("all sources");
        std::vector<ConstraintSource> sources;
        while (index > 0 && int(sources.size()) < value)
            sources.push_back({PPtr<Transform>(PickSource(story, index)), float(story.Pick(4)) / 3});
        constraint.SetSources(sources);
        if (!parent)
            return;
        std::vector<Vector3f> offsets(size_t(story.Pick(4))); // too many, or too few
        std::ranges::generate(offsets, [&] { return PickVector(story); });
        parent->SetTranslationOffsets(offsets);
        return parent->SetRotationOffsets(offsets);
    }
    case 9:
        tell("own directions");
        if (aim)
        {
            aim->SetAimVector(PickVector(story));
            aim->SetUpVector(PickVector(story));
            aim->SetWorldUpVector(PickVector(story));
        }
        else if (lookAt)
        {
            lookAt->SetRoll(float(value) * 40);
            lookAt->SetUseUpObject(value % 2);
            lookAt->SetWorldUpObject(PPtr<Transform>(value ? PickSource(story, index) : nullptr));
        }
        return;
    case 10:
        tell("turned offset");
        if (!parent)
            return;
        if (count)
            parent->SetRotationOffset(value % count, PickVector(story) * 90);
        parent->SetTranslationAxes(uint32_t(value * 2 + 1));
        parent->SetTranslationAtRest(PickVector(story));
        return parent->SetRotationAtRest(PickVector(story) * 90);
    case 0:
        tell("weight");
        return constraint.SetWeight(float(value) / 3);
    case 1:
        tell("activity");
        return constraint.SetActive(value != 0);
    case 2:
        tell("switch");
        return constraint.SetEnabled(value != 0);
    case 3:
        tell("one more source");
        if (Transform* source = PickSource(story, index))
            constraint.AddSource({PPtr<Transform>(source), float(value) / 2});
        return;
    case 4:
        tell("one source less");
        return constraint.RemoveSource(value);
    case 5:
        tell("another source");
        if (Transform* source = PickSource(story, index); source && value < count)
            constraint.SetSource(value, {PPtr<Transform>(value ? source : nullptr), 0.5F});
        return;
    case 6:
        tell("offset");
        if (parent && count)
            parent->SetTranslationOffset(value % count, PickVector(story));
        else if (single)
            single->SetOffset(PickVector(story));
        return;
    case 7:
        tell("axes");
        if (parent)
            parent->SetRotationAxes(uint32_t(value * 2 + 1));
        else if (single)
            single->SetAxes(uint32_t(value * 2 + 1));
        return;
    default:
        tell(aim ? "upward direction" : "place at rest");
        if (aim)
        {
            aim->SetWorldUpObject(PPtr<Transform>(value ? PickSource(story, index) : nullptr));
            aim->SetWorldUpType(value);
        }
        else if (single)
            single->SetAtRest(PickVector(story));
    }
}

void Mobile::Change(ToldStory& story)
{
    const int index = story.Pick(kCount), value = story.Pick(4);
    Transform& transform = *parts[index]->GetTransform();
    auto* constraint = parts[index]->GetComponent<IConstraint>();
    switch (story.Pick(constraint ? 16 : 8))
    {
    case 0:
        story.Tell("%d moves", index);
        return transform.SetLocalPosition(PickVector(story) * 2);
    case 1:
        story.Tell("%d turns", index);
        return transform.SetLocalRotation(EulerToQuaternion(PickVector(story)));
    case 2:
        story.Tell("%d grows", index);
        return transform.SetLocalScale(value == 3 ? Vector3f(0.5F, 1, 2) : Vector3f::kOne * (0.5F + float(value) / 2));
    case 3:
        if (Transform* parent = value ? PickSource(story, index) : root->GetTransform())
        {
            story.Tell("%d hangs from %s", index, parent->GetName());
            transform.SetParent(parent);
        }
        return;
    case 4:
        story.Tell("%d is %s", index, value ? "on" : "off");
        return parts[index]->SetActive(value != 0);
    case 5:
        story.Tell("%d is replaced", index);
        return Replace(index);
    case 6:
    case 7:
        if (constraint)
        {
            story.Tell("%d is free", index);
            return DestroyObjectImmediate(constraint);
        }
        story.Tell("%d is constrained", index);
        return AddConstraint(story, index);
    default:
        return ChangeConstraint(story, index, *constraint);
    }
}

/// The places of all transforms, as their parents see them.
struct Pose
{
    explicit Pose(const GameObject& root) { Read(*root.GetTransform()); }

    void ApplyTo(const GameObject& root) const
    {
        size_t next = 0;
        Apply(*root.GetTransform(), next);
    }
    /// The first that is elsewhere, or nothing.
    std::string Compare(const Pose& copy) const
    {
        for (size_t i = 0; i < parts.size(); ++i)
        {
            const Part &a = parts[i], &b = copy.parts[i];
            const float turn = AngularDistance(a.rotation, b.rotation);
            const auto isNear = [](const Vector3f& v, const Vector3f& w)
            { return Magnitude(v - w) < 0.001F + 1e-5F * Magnitude(v); };
            if (isNear(a.position, b.position) && turn < 0.01F && isNear(a.scale, b.scale))
                continue;
            char text[200];
            snprintf(text, sizeof text, "%s is at %g %g %g, its copy at %g %g %g, turned by %g", a.name.c_str(),
                     a.position.x, a.position.y, a.position.z, b.position.x, b.position.y, b.position.z, turn);
            return text;
        }
        return "";
    }

private:
    struct Part
    {
        std::string name;
        Vector3f position;
        Quaternionf rotation;
        Vector3f scale;
    };

    void Read(const Transform& transform)
    {
        parts.push_back({transform.GetName(), transform.GetLocalPosition(), transform.GetLocalRotation(),
                         transform.GetLocalScale()});
        for (const Transform& child : transform.GetChildren())
            Read(child);
    }
    void Apply(Transform& transform, size_t& next) const
    {
        const Part& part = parts[next++];
        transform.SetLocalPosition(part.position);
        transform.SetLocalRotation(part.rotation);
        transform.SetLocalScale(part.scale);
        for (Transform& child : transform.GetChildren())
            Apply(child, next);
    }

    std::vector<Part> parts;
};
} // namespace

struct ConstraintStoriesTest : testing::Test, AnimationSystem
{
};

TEST_F(ConstraintStoriesTest, AllFollowAsTheirCopiesDo)
{
    TellStories({.count = 300, .length = 40},
                [](ToldStory& story)
                {
                    Mobile mobile;
                    std::string difference;
                    while (difference.empty() && story.NextStep())
                    {
                        mobile.Change(story);
                        if (story.Pick(3) == 0)
                            continue; // another change in the same frame
                        const Pose before(*mobile.root);
                        ConstraintManager::Get().Update();
                        const Pose after(*mobile.root);
                        if (story.Pick(3))
                            continue; // or the copy would have all found out anew in each frame
                        auto* copy = CloneObject(*mobile.root);
                        before.ApplyTo(*copy);
                        ConstraintManager::Get().Update();
                        difference = after.Compare(Pose(*copy));
                        DestroyObjectImmediate(copy);
                    }
                    return difference;
                });
}
