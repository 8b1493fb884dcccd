/*
 * Registers the functions through which scripts create, set up, use and destroy a painter. Scripts
 * get a bare address from Create, pass it as the first argument of the later calls and end its
 * life with Destroy. Public fields go through getter and setter pairs made by BindField, while the
 * remaining properties and the path commands go to the painter's own methods.
 */
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/UIToolkitCalls.h"
#include "Runtime/Export/InternalCalls.h"

#include <memory>

#define PAINTER "QuarnEngine.UIElements.UIPainter2D::"

// This has to stand before the first binding that uses it, because a template may not be
// specialised once it has been instantiated implicitly.
template <>
inline constexpr bool kIsHeldByAddress<UIPainter2D> = true;

/// `get` and `set` for a public field.
template <auto kField, class T>
static void BindField(const char* getter, const char* setter)
{
    // The field is a template argument, so the lambda needs no capture. Its deduced return type is
    // not a reference, so even the colour is returned as a copy.
    BindInternalCall(getter, [](const UIPainter2D& self) { return self.*kField; });
    // T is the type of the setter's parameter, not necessarily that of the field: numbers come by
    // value, the colour by const reference.
    BindInternalCall(setter, [](UIPainter2D& self, T value) { self.*kField = value; });
}

void BindUIPainter2DCalls()
{
    // Scripts hold the address. The number that they pass concerns only them.
    BindInternalCall(PAINTER "Create", [](float) { return std::make_unique<UIPainter2D>().release(); });
    // The unique_ptr takes over the painter and deletes it when the lambda returns. The address
    // must come from Create, and scripts may not use it again afterwards; null does nothing.
    BindInternalCall(PAINTER "Destroy",
                     [](UIPainter2D* painter) { const std::unique_ptr<UIPainter2D> owned(painter); });
    BindInternalCall<&UIPainter2D::Reset>(PAINTER "Reset");

    BindField<&UIPainter2D::lineWidth, float>(PAINTER "GetLineWidth", PAINTER "SetLineWidth");
    BindField<&UIPainter2D::lineJoin, int32_t>(PAINTER "GetLineJoin", PAINTER "SetLineJoin");
    BindField<&UIPainter2D::lineCap, int32_t>(PAINTER "GetLineCap", PAINTER "SetLineCap");
    BindField<&UIPainter2D::fillColor, const ColorRGBAf&>(PAINTER "GetFillColor_Injected",
                                                          PAINTER "SetFillColor_Injected");
    BindInternalCall<&UIPainter2D::GetStrokeColor>(PAINTER "GetStrokeColor_Injected");
    BindInternalCall<&UIPainter2D::SetStrokeColor>(PAINTER "SetStrokeColor_Injected");
    BindInternalCall<&UIPainter2D::GetStrokeGradient>(PAINTER "GetStrokeGradient");
    BindInternalCall(PAINTER "SetStrokeGradient",
                     [](UIPainter2D& self, Held<Gradient> gradient) { self.SetStrokeGradient(gradient); });
    BindInternalCall<&UIPainter2D::GetMiterLimit>(PAINTER "GetMiterLimit");
    BindInternalCall<&UIPainter2D::SetMiterLimit>(PAINTER "SetMiterLimit");

    BindInternalCall<&UIPainter2D::BeginPath>(PAINTER "BeginPath");
    BindInternalCall<&UIPainter2D::ClosePath>(PAINTER "ClosePath");
    // The lambdas of the path commands fix the types that scripts pass, with points by const
    // reference, and drop whatever the methods return.
    BindInternalCall(PAINTER "MoveTo_Injected", [](UIPainter2D& self, const Vector2f& point) { self.MoveTo(point); });
    BindInternalCall(PAINTER "LineTo_Injected", [](UIPainter2D& self, const Vector2f& point) { self.LineTo(point); });
    BindInternalCall(PAINTER "ArcTo_Injected", [](UIPainter2D& self, const Vector2f& corner, const Vector2f& target,
                                                  float radius) { self.ArcTo(corner, target, radius); });
    BindInternalCall(PAINTER "Arc_Injected",
                     [](UIPainter2D& self, const Vector2f& centre, float radius, float startAngle, float endAngle,
                        int32_t direction) { self.Arc(centre, radius, startAngle, endAngle, direction); });
    BindInternalCall(PAINTER "BezierCurveTo_Injected",
                     [](UIPainter2D& self, const Vector2f& control1, const Vector2f& control2, const Vector2f& point)
                     { self.BezierCurveTo(control1, control2, point); });
    BindInternalCall(PAINTER "QuadraticCurveTo_Injected",
                     [](UIPainter2D& self, const Vector2f& control, const Vector2f& point)
                     { self.QuadraticCurveTo(control, point); });

    BindInternalCall<&UIPainter2D::Stroke>(PAINTER "Stroke_Injected");
    BindInternalCall<&UIPainter2D::Fill>(PAINTER "Fill_Injected");
}
