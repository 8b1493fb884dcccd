#include "Modules/Animation/Constraints/ConstraintOrder.h"

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

/// Those of the game object that would work if they were enabled.
template <class Visit>
static void ForEachConstraint(const GameObject& gameObject, Visit visit)
{
    if (!gameObject.GetComponent<IConstraint>() || !gameObject.IsActive()) // nearly always
        return;
    for (size_t i = 0; i < gameObject.GetComponentCount(); ++i)
    {
        auto* constraint = dynamic_object_cast<IConstraint>(&gameObject.GetComponentPtrAtIndex(i));
        if (constraint && constraint->HasWork())
            visit(*constraint);
    }
}

template <class Visit>
static void ForEachConstraintUpwards(const Transform* transform, Visit visit)
{
    for (; transform; transform = transform->GetParent())
        ForEachConstraint(transform->GetGameObject(), visit);
}

/// Everything that the constraint waits for, by whatever way, becomes more urgent by its rank.
static void RaiseDependencies(IConstraint& constraint, dynamic_array<const IConstraint*>& toFollow)
{
    toFollow = {&constraint};
    while (!toFollow.empty())
    {
        const IConstraint& next = *toFollow.back();
        toFollow.pop_back();
        for (const ConstraintSource& source : next.GetSources())
            ForEachConstraintUpwards(source.sourceTransform,
                                     [&](IConstraint& mover)
                                     {
                                         ConstraintRank& rank = mover.GetRank();
                                         if (std::exchange(rank.lastVisitor, &constraint) == &constraint)
                                             return;
                                         rank.rank += constraint.GetRank().rankInHierarchy;
                                         toFollow.push_back(&mover);
                                     });
    }
}

void SortConstraintsByDependencies(const IntrusiveList<IConstraint>& known, const IntrusiveList<IConstraint>& enabled,
                                   dynamic_array<RankedConstraint>& sorted)
{
    sorted.clear();
    for (IConstraint& constraint : enabled)
        if (constraint.HasWork())
            sorted.push_back({0, &constraint});
    if (sorted.empty())
        return;

    for (IConstraint& constraint : known)
        constraint.GetRank() = {};
    for (size_t i = sorted.size(); i-- > 0;)
    {
        ConstraintRank& rank = sorted[i].constraint->GetRank();
        rank.isSorted = true;
        ForEachConstraint(sorted[i].constraint->GetGameObject(),
                          [&](IConstraint& neighbour) { rank.rank += neighbour.GetRank().isSorted; });
    }
    for (IConstraint& constraint : known)
    {
        const GameObject* gameObject = constraint.HasWork() ? constraint.GetGameObjectPtr() : nullptr;
        if (gameObject && gameObject->IsActive())
            ForEachConstraintUpwards(gameObject->GetTransform()->GetParent(),
                                     [](IConstraint& above) { ++above.GetRank().rank; });
    }
    for (const RankedConstraint& entry : sorted)
        entry.constraint->GetRank().rankInHierarchy = entry.constraint->GetRank().rank;
    dynamic_array<const IConstraint*> toFollow;
    for (const RankedConstraint& entry : sorted)
        RaiseDependencies(*entry.constraint, toFollow);

    for (RankedConstraint& entry : sorted)
        entry.rank = entry.constraint->GetRank().rank;
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const RankedConstraint& a, const RankedConstraint& b) { return a.rank > b.rank; });
}
