/*
 * Connects script methods for bounds, planes and edge offsets to native code. One static object at
 * the end carries a function that makes all the bindings, each of which pairs a script name with a
 * function or with a lambda that adapts the arguments, such as a span to a pointer and a count.
 * Offsets are native objects: scripts create them, reach them through the receiver and give them
 * back by the matching destroy call.
 */
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Math/RectOffset.h"
#include "Runtime/Math/Rectf.h"

#include <algorithm>

namespace
{
void ExtractPlanes(std::span<Plane> out, const Matrix4x4f& worldToProjection)
{
    // The extraction gets room for all six planes, whatever size the caller's span has. A shorter
    // span receives the first ones, and a longer one keeps its remaining entries.
    Plane planes[6];
    ExtractProjectionPlanes(worldToProjection, planes);
    std::copy_n(planes, std::min<size_t>(out.size(), 6), out.data());
}

using Offset = NativeReceiver<RectOffset>;

/// Moves the edges inwards; with a factor of -1, outwards.
template <int kFactor>
Rectf MoveEdges(Offset self, const Rectf& rect)
{
    // The sizes are measured from the moved corner, so that both edges count. With x 10, width
    // 100, left 3 and right 5, a factor of 1 gives x 13 and width 92, and -1 gives x 7 and width
    // 108.
    const float x = rect.x + float(kFactor * self->m_Left);
    const float y = rect.y + float(kFactor * self->m_Top);
    return Rectf(x, y, rect.GetRight() - float(kFactor * self->m_Right) - x,
                 rect.GetBottom() - float(kFactor * self->m_Bottom) - y);
}

// The field is a template argument, so the lambdas need no captures and one function serves all
// four edges.
template <int32_t RectOffset::*kEdge>
void BindEdge(const char* getter, const char* setter)
{
    BindInternalCall(getter, [](Offset self) { return (*self).*kEdge; });
    BindInternalCall(setter, [](Offset self, int32_t value) { (*self).*kEdge = value; });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&AABB::Contains>("QuarnEngine.Bounds::Contains_Injected");
        BindInternalCall<&AABB::SqrDistance>("QuarnEngine.Bounds::SqrDistance_Injected");
        BindInternalCall<&AABB::ClosestPoint>("QuarnEngine.Bounds::ClosestPoint_Injected");
        BindInternalCall("QuarnEngine.Bounds::IntersectRayAABB_Injected",
                         [](const Ray& ray, const AABB& box, float& enter)
                         { return IntersectRayAABB(ray, box, enter); });

        BindInternalCall("QuarnEngine.GeometryUtility::TestPlanesAABB_Injected",
                         [](std::span<const Plane> planes, const AABB& box)
                         { return IntersectAABBPlaneBounds(box, planes.data(), int(planes.size())); });
        BindInternalCall<&ExtractPlanes>("QuarnEngine.GeometryUtility::Internal_ExtractPlanes_Injected");
        BindInternalCall("QuarnEngine.GeometryUtility::Internal_CalculateBounds_Injected",
                         [](std::span<const Vector3f> points, const Matrix4x4f& matrix)
                         { return CalculateBoundsOfTransformedPoints(matrix, points.data(), points.size()); });

        BindInternalCall("QuarnEngine.RectOffset::InternalCreate",
                         [] { return NewWithLabel<RectOffset>(kMemDefault); });
        // The label has to be the one that the object was created with.
        BindInternalCall("QuarnEngine.RectOffset::InternalDestroy",
                         [](RectOffset* offset) { DeleteWithLabel(offset, kMemDefault); });
        BindEdge<&RectOffset::m_Left>("QuarnEngine.RectOffset::get_left", "QuarnEngine.RectOffset::set_left");
        BindEdge<&RectOffset::m_Right>("QuarnEngine.RectOffset::get_right", "QuarnEngine.RectOffset::set_right");
        BindEdge<&RectOffset::m_Top>("QuarnEngine.RectOffset::get_top", "QuarnEngine.RectOffset::set_top");
        BindEdge<&RectOffset::m_Bottom>("QuarnEngine.RectOffset::get_bottom", "QuarnEngine.RectOffset::set_bottom");
        // Summed on each call, so the setters have no stored total to update.
        BindInternalCall("QuarnEngine.RectOffset::get_horizontal",
                         [](Offset self) { return self->m_Left + self->m_Right; });
        BindInternalCall("QuarnEngine.RectOffset::get_vertical",
                         [](Offset self) { return self->m_Top + self->m_Bottom; });
        // Adding an offset makes the rectangle larger, hence the negative factor.
        BindInternalCall<&MoveEdges<-1>>("QuarnEngine.RectOffset::Add_Injected");
        BindInternalCall<&MoveEdges<1>>("QuarnEngine.RectOffset::Remove_Injected");
    });
} // namespace
