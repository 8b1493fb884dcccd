/*
 * Tests constraints that tie an object to weighted sources. CheckSources adds, replaces, copies
 * and removes sources on a position constraint, with indices out of range and nulls in between.
 * CheckValues turns to axes, vectors and the offsets of aim and parent constraints. Each makes its
 * own objects, so they don't depend on each other.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Constraints.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;
using namespace QuarnEngine::Animations;

namespace
{

void CheckSources()
{
    Transform* lamp = New<GameObject>("Lamp")->GetTransform();
    auto* constraint = New<GameObject>("Moth")->AddComponent<PositionConstraint>();
    Expect(constraint->GetWeight() == 1 && !constraint->IsConstraintActive() && constraint->GetSourceCount() == 0);
    constraint->SetLocked(false);
    // Unlocking has no effect here: the constraint stays locked.
    Expect(constraint->IsLocked());

    // The result is the index of the new source, and a source without a transform is allowed.
    Expect(constraint->AddSource({lamp, 0.5F}) == 0 && constraint->AddSource({}) == 1);
    constraint->SetSource(1, {lamp, 2});
    Expect(constraint->GetSource(1).sourceTransform == lamp && constraint->GetSource(1).weight == 2);
    // An index past the end gives an empty source and doesn't throw.
    Expect(!constraint->GetSource(2).sourceTransform);

    auto* sources = New<List<ConstraintSource>>();
    // More entries than the constraint has, so that GetSources must shorten the list to 2 and not
    // just overwrite its start.
    for (int i = 0; i < 5; ++i)
        sources->Add({lamp, 9});
    constraint->GetSources(sources);
    Expect(sources->Count() == 2 && (*sources)[0].weight == 0.5F && (*sources)[1].sourceTransform == lamp);
    sources->Add({nullptr, 3});
    constraint->SetSources(sources);
    // Ignored, as no source has that index. The next call removes the first of three, so the one
    // with weight 3 moves from index 2 to 1.
    constraint->RemoveSource(-1);
    constraint->RemoveSource(0);
    Expect(constraint->GetSourceCount() == 2 && constraint->GetSource(1).weight == 3);

    ExpectThrows<System::ArgumentNullException>([&] { constraint->GetSources(nullptr); });
    ExpectThrows<System::ArgumentNullException>([&] { constraint->SetSources(nullptr); });
    constraint = nullptr;
    ExpectThrows<System::ArgumentNullException>([&] { constraint->GetSourceCount(); });
    // On a null constraint the two getters throw different exceptions, and callers may depend on
    // which.
    ExpectThrows<System::NullReferenceException>([&] { constraint->GetWeight(); });
}

void CheckValues()
{
    auto* gameObject = New<GameObject>("Turret");
    auto* aim = gameObject->AddComponent<AimConstraint>();
    // Only the three bits for the axes are kept: 15 & 7 = 7.
    aim->SetRotationAxis(15);
    aim->SetWorldUpObject(gameObject->GetTransform());
    aim->SetWorldUpVector({1, 2, 3});
    Expect(aim->GetRotationAxis() == 7 && aim->GetWorldUpObject() == gameObject->GetTransform());
    Expect(aim->GetWorldUpVector() == Vector3{1, 2, 3} && aim->GetAimVector() == Vector3{0, 0, 1});

    auto* parent = gameObject->AddComponent<ParentConstraint>();
    parent->SetTranslationAxis(2);
    Expect(parent->GetTranslationAxis() == 2 && parent->GetRotationAxis() == 7);
    parent->AddSource({});
    parent->AddSource({});
    parent->SetTranslationOffset(1, {4, 5, 6});
    Array<Vector3>* offsets = parent->GetTranslationOffsets();
    // There is an offset for each source, zero until it is set.
    Expect(offsets->Length() == 2 && offsets->begin()[1] == Vector3{4, 5, 6});
    // A whole array is taken at its own length, even with 3 offsets for 2 sources.
    parent->SetRotationOffsets(Array<Vector3>::New(3));
    Expect(parent->GetRotationOffsets()->Length() == 3);
    parent->SetRotationOffsets(nullptr);
    // With no offsets left, reading one gives zero and doesn't throw.
    Expect(parent->GetRotationOffsets()->Length() == 0 && parent->GetRotationOffset(1) == Vector3{});
}

const auto s_ConstraintCalls = Class<void>("Game.ConstraintCalls")
                                   .StaticMethod("CheckSources", &CheckSources)
                                   .StaticMethod("CheckValues", &CheckValues);

} // namespace
