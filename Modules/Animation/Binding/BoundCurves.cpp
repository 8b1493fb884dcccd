/*
 * Keeps curves from pointing at destroyed objects. Watch() gathers the different targets and
 * subscribes to their events; OnTargetEvent() empties the curves of a target that is going and
 * marks the set dirty, which lasts until Clear(). Rebinding therefore means Clear(), Add() for
 * each curve, then Watch().
 */
#include "Modules/Animation/Binding/BoundCurves.h"

#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Graphics/Renderers/RendererAnimationBindings.h"

#include <algorithm>
#include <utility>

void BoundCurves::Watch()
{
    for (const BoundCurve& curve : m_Curves)
        if (curve.target)
            m_Targets.push_back(curve.target);
    // OnTargetEvent() finds targets by binary search, so the list must stay sorted by address.
    // Removing duplicates gives each target one subscription.
    std::sort(m_Targets.begin(), m_Targets.end());
    m_Targets.erase(std::unique(m_Targets.begin(), m_Targets.end()), m_Targets.end());
    for (Object* target : m_Targets)
        target->AddEvent(&OnTargetEvent, this);
}

void BoundCurves::Clear()
{
    for (Object* target : m_Targets)
        target->RemoveEvent(&OnTargetEvent, this);
    m_Targets.clear_dealloc();
    m_Curves.clear_dealloc();
    m_IsDirty = false;
}

void BoundCurves::OnTargetEvent(void* userData, Object* target, int32_t event)
{
    if (event != kObjectWillBeDestroyed)
        return;
    auto& curves = *static_cast<BoundCurves*>(userData);
    curves.m_IsDirty = true;
    // The curves are emptied in place, not erased, so the indices of the others stay valid.
    for (BoundCurve& curve : curves.m_Curves)
        if (curve.target == target)
            curve = {};
    // Without this, Clear() would call RemoveEvent() on an object that is gone.
    Object** place = std::lower_bound(curves.m_Targets.begin(), curves.m_Targets.end(), target);
    curves.m_Targets.erase(place);
}

void BoundCurves::ListMaterialRenderers(dynamic_array<int32_t>& renderers) const
{
    const AnimationBindingInterface* const materials =
        GenericAnimationBindings::Get().GetCustomBinding(kMaterialPropertyBinding);
    const Object* last = nullptr; // the curves of one follow each other
    // Without the null check on materials, curves that have no custom binding would match when
    // none is registered for materials.
    for (const BoundCurve& curve : m_Curves)
        if (materials && curve.binding == materials && curve.target &&
            std::exchange(last, curve.target) != curve.target)
            renderers.push_back(curve.target->GetInstanceID());
}
