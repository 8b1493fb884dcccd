#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

/// Curves bound to objects that may go at any time. The curves of one that does become empty.
///
///     if (m_Curves.IsDirty()) // some objects have gone
///         Rebind();
///
/// Main thread only.
class BoundCurves
{
public:
    BoundCurves() = default;
    BoundCurves(const BoundCurves&) = delete;
    BoundCurves& operator=(const BoundCurves&) = delete;
    ~BoundCurves() { Clear(); }

    void Add(BoundCurve&& curve) { m_Curves.push_back(std::move(curve)); }
    /// Called when all curves are added: from here on, the targets are watched.
    void Watch();
    void Clear();

    bool IsDirty() const { return m_IsDirty; }
    bool IsEmpty() const { return m_Curves.empty(); }
    size_t GetCount() const { return m_Curves.size(); }
    size_t GetTargetCount() const { return m_Targets.size(); } ///< how many different targets are left
    /// Adds the IDs of all renderers whose materials have animated properties.
    void ListMaterialRenderers(dynamic_array<int32_t>& renderers) const;
    const BoundCurve& operator[](size_t index) const { return m_Curves[index]; }
    const BoundCurve* begin() const { return m_Curves.begin(); }
    const BoundCurve* end() const { return m_Curves.end(); }

private:
    static void OnTargetEvent(void* userData, Object* target, int32_t event);

    dynamic_array<BoundCurve> m_Curves{kMemAnimation};
    dynamic_array<Object*> m_Targets{kMemAnimation}; // each once
    bool m_IsDirty = false;
};
