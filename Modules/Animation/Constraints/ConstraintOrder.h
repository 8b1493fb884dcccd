#pragma once

#include "Modules/Animation/Constraints/IConstraint.h"

struct RankedConstraint
{
    int64_t rank;
    IConstraint* constraint;
};

/// Lists the enabled constraints that have work, the highest rank first. Before a constraint come those that move its
/// sources, those further up in its hierarchy, and of its own game object those that were enabled earlier. Equal ranks
/// don't depend on each other, unless they do so in a circle.
///
/// `known` are all constraints, which includes those that are switched off: a source may hang on one of them, and that
/// on another.
void SortConstraintsByDependencies(const IntrusiveList<IConstraint>& known, const IntrusiveList<IConstraint>& enabled,
                                   dynamic_array<RankedConstraint>& sorted);
