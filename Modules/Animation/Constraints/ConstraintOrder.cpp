#include "Modules/Animation/Constraints/ConstraintOrder.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

/// How many constraints could move something in each hierarchy. Most have none, and need no search.
using ConstraintCounts = core::hash_map<const TransformHierarchy*, uint32_t>;

static const TransformHierarchy* GetHierarchy(const Transform& transform)
{
    return transform.GetTransformAccessUnsynced().hierarchy;
}

/// Whether the constraint could do something if it were switched on.
static bool CouldWork(const IConstraint& constraint)
{
    const GameObject* gameObject = constraint.HasWork() ? constraint.GetGameObjectPtr() : nullptr;
    return gameObject && gameObject->IsActive();
}

template <class Visit>
static void ForEachConstraint(const GameObject& gameObject, Visit visit)
{
    if (!gameObject.GetComponent<IConstraint>()) // nearly always
        return;
    for (IConstraint& constraint : gameObject.GetComponents<IConstraint>())
        if (CouldWork(constraint))
            visit(constraint);
}

template <class Visit>
static void ForEachConstraintUpwards(const Transform* transform, Visit visit)
{
    for (; transform; transform = transform->GetParent())
        ForEachConstraint(transform->GetGameObject(), visit);
}

/// Within hierarchies: parents before children, and neighbours in their order.
static void RankInHierarchies(const IntrusiveList<IConstraint>& known, const ConstraintCounts& counts,
                              const dynamic_array<RankedConstraint>& sorted)
{
    for (IConstraint& constraint : known)
    {
        if (!CouldWork(constraint))
            continue;
        const Transform& transform = constraint.GetTransform();
        constraint.GetRank().isAlone = counts.find(GetHierarchy(transform))->second == 1;
        if (!constraint.GetRank().isAlone)
            ForEachConstraintUpwards(transform.GetParent(), [](IConstraint& above) { ++above.GetRank().rank; });
    }
    for (size_t i = sorted.size(); i-- > 0;)
    {
        IConstraint& constraint = *sorted[i].constraint;
        ConstraintRank& rank = constraint.GetRank();
        rank.isSorted = true;
        if (rank.isAlone)
            rank.rank = 1;
        else
            ForEachConstraint(constraint.GetGameObject(),
                              [&](IConstraint& neighbour) { rank.rank += neighbour.GetRank().isSorted; });
    }
    for (const RankedConstraint& entry : sorted)
        entry.constraint->GetRank().rankInHierarchy = entry.constraint->GetRank().rank;
}

/// Everything that the constraint waits for, by whatever way, becomes more urgent by its rank.
static void RaiseDependencies(IConstraint& constraint, const ConstraintCounts& counts,
                              dynamic_array<const IConstraint*>& toFollow)
{
    const auto raise = [&](IConstraint& mover)
    {
        ConstraintRank& rank = mover.GetRank();
        if (std::exchange(rank.lastVisitor, &constraint) == &constraint)
            return;
        rank.rank += constraint.GetRank().rankInHierarchy;
        toFollow.push_back(&mover);
    };
    toFollow = {&constraint};
    while (!toFollow.empty())
    {
        const IConstraint& next = *toFollow.back();
        toFollow.pop_back();
        for (const ConstraintSource& source : next.GetSources())
        {
            const Transform* transform = source.sourceTransform;
            if (transform && counts.contains(GetHierarchy(*transform)))
                ForEachConstraintUpwards(transform, raise);
        }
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

    ConstraintCounts counts;
    for (IConstraint& constraint : known)
    {
        constraint.GetRank() = {};
        if (CouldWork(constraint))
            ++counts[GetHierarchy(constraint.GetTransform())];
    }
    RankInHierarchies(known, counts, sorted);
    dynamic_array<const IConstraint*> toFollow;
    for (const RankedConstraint& entry : sorted)
        RaiseDependencies(*entry.constraint, counts, toFollow);

    for (RankedConstraint& entry : sorted)
        entry.rank = entry.constraint->GetRank().rank;
    const auto isFirst = [](const RankedConstraint& a, const RankedConstraint& b) { return a.rank > b.rank; };
    if (!std::is_sorted(sorted.begin(), sorted.end(), isFirst))
        std::stable_sort(sorted.begin(), sorted.end(), isFirst);
}
