/*
 * Keeps the stacks of clips and parent clips and the GUI matrix, and derives from them the visible
 * rectangle, the mouse position and the device's matrices. A pass starts with BeginOnGUI, which
 * saves the mouse position and empties the stacks, and finishes with EndOnGUI or AbortOnGUI, which
 * give the event its own coordinates back. In between, each successful change to a stack or the
 * matrix ends in Apply, which works everything out again from the top entries. Apply writes into
 * the event it is given, and it touches the device only for a repaint.
 */
#include "Modules/IMGUI/GUIClipState.h"

#include "Modules/IMGUI/GUIClipRect.h"
#include "Modules/IMGUI/GUIState.h"
#include "Runtime/Camera/Blits/GUITexture.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>
#include <cmath>

// Covers -10000 to 30000 on both axes.
static constexpr Rectf kEverywhere = {-10000.0F, -10000.0F, 40000.0F, 40000.0F};
static constexpr float kSmallestSize = 1e-5F; // what is smaller can't be seen

// The scroll offset of 10000 cancels the rectangle's position of -10000, so a point has the same
// coordinates inside this clip as outside. Both numbers must change together.
const GUIClipState::GUIClip GUIClipState::kRootClip = {
    kEverywhere, kEverywhere, {10000.0F, 10000.0F}, {0.0F, 0.0F}, {0.0F, 0.0F}};
const GUIClipState::ParentClip GUIClipState::kRootParentClip = {
    Matrix4x4f::identity, Matrix4x4f::identity, Matrix4x4f::identity, Matrix4x4f::identity, kEverywhere};

// --- Points ---

static Vector2f Project(const Matrix4x4f& matrix, const Vector2f& point)
{
    Vector3f result;
    // Divides by the perspective term, unlike TransformAffine below, which uses only the affine
    // part.
    matrix.PerspectiveMultiplyPoint3(Vector3f(point.x, point.y, 0.0F), result);
    return Vector2f(result.x, result.y);
}

static Vector2f TransformAffine(const Matrix4x4f& matrix, const Vector2f& point)
{
    const Vector3f result = matrix.MultiplyPoint3(Vector3f(point.x, point.y, 0.0F));
    return Vector2f(result.x, result.y);
}

/// Converts a rectangle by two of its corners.
template <class Convert>
static Rectf ConvertRect(const Rectf& rect, Convert convert)
{
    // With a rotation the result is not the bounding box, and its size can be negative. A quarter
    // turn that takes (x, y) to (-y, x) makes a 10 × 20 rectangle at the origin -20 wide and 10
    // high. GetBounds is the one that looks at all four corners.
    const Vector2f begin = convert(rect.GetPosition());
    const Vector2f end = convert(Vector2f(rect.GetRight(), rect.GetBottom()));
    return Rectf(begin.x, begin.y, end.x - begin.x, end.y - begin.y);
}

Vector2f GUIClipState::Unclip(const Vector2f& point) const
{
    // Leaves the clip first and applies the matrix after that. With the identity matrix, a clip at
    // (100, 50) and a scroll offset of (0, -30), the point (10, 40) becomes (110, 60).
    return Project(m_Matrix,
                   m_Clips.empty() ? point : point + GetTop().physicalRect.GetPosition() + GetTop().scrollOffset);
}

Vector2f GUIClipState::Clip(const Vector2f& point) const
{
    // Undoes Unclip in the opposite order: first the matrix, then the scroll offset and the
    // position.
    const Vector2f result = Project(m_InverseMatrix, point);
    return m_Clips.empty() ? result : result - GetTop().scrollOffset - GetTop().physicalRect.GetPosition();
}

Vector2f GUIClipState::UnclipToWindow(const Vector2f& point) const
{
    return TransformAffine(GetTopParent().objectTransform, Unclip(point));
}

Vector2f GUIClipState::ClipToWindow(const Vector2f& point) const
{
    return TransformAffine(GetTopParent().inverseObjectTransform, Clip(point));
}

Rectf GUIClipState::Unclip(const Rectf& rect) const
{
    return ConvertRect(rect, [this](const Vector2f& point) { return Unclip(point); });
}
Rectf GUIClipState::Clip(const Rectf& rect) const
{
    return ConvertRect(rect, [this](const Vector2f& point) { return Clip(point); });
}
Rectf GUIClipState::UnclipToWindow(const Rectf& rect) const
{
    return ConvertRect(rect, [this](const Vector2f& point) { return UnclipToWindow(point); });
}
Rectf GUIClipState::ClipToWindow(const Rectf& rect) const
{
    return ConvertRect(rect, [this](const Vector2f& point) { return ClipToWindow(point); });
}

// --- Clips ---

void GUIClipState::Push(InputEvent& event, const Rectf& rect, const Vector2f& scrollOffset,
                        const Vector2f& renderOffset, bool resetOffset)
{
    // The first clip is taken as it is. The values below change only when there is an outer clip
    // or the offset is reset.
    GUIClip clip = {rect, rect, scrollOffset, scrollOffset, renderOffset};
    Vector2f outerRenderOffset = Vector2f::kZero;
    if (!m_Clips.empty())
    {
        // Only what the outer clip shows is seen; the contents stay where they would be without it.
        const GUIClip& outer = m_Clips.back();
        // The place where the contents would begin without any cutting, in the coordinates of
        // physicalRect. An outer clip at (100, 100) scrolled by (0, -50) puts an inner rectangle
        // at (10, 20) to (110, 70).
        const Vector2f origin = outer.physicalRect.GetPosition() + outer.scrollOffset + rect.GetPosition();
        const Vector2f begin = Max(origin, outer.physicalRect.GetPosition());
        const Vector2f outerEnd(outer.physicalRect.GetRight(), outer.physicalRect.GetBottom());
        // The outer Max keeps the size from going negative: a clip wholly outside the outer one
        // gets a size of zero.
        const Vector2f end = Max(Min(origin + rect.GetSize(), outerEnd), begin);
        clip.physicalRect = Rectf(begin.x, begin.y, end.x - begin.x, end.y - begin.y);
        // Makes up for what was cut off at the top and left. If the origin is (110, 70) and the
        // visible part begins at (110, 100), the offset changes by (0, -30), so the contents don't
        // shift.
        clip.scrollOffset += origin - begin;
        clip.globalScrollOffset = clip.scrollOffset + outer.globalScrollOffset;
        outerRenderOffset = outer.renderOffset;
    }
    if (resetOffset)
    {
        // Keeps the divisions below finite when the matrix has a zero on its diagonal.
        constexpr float kNotZero = 0.000001F;
        const Vector2f unscale(1.0F / (m_Matrix.Get(0, 0) + kNotZero), 1.0F / (m_Matrix.Get(1, 1) + kNotZero));
        const Vector2f size = clip.physicalRect.GetSize();
        // Shrinks the clip around its centre. At a scale of 2, a width of 100 from x = 10 becomes
        // about 50 from x = 35, and the centre stays at 60.
        const Vector2f position = clip.physicalRect.GetPosition() + Scale(Vector2f::kOne - unscale, size) * 0.5F;
        clip.physicalRect = Rectf(position.x, position.y, size.x * unscale.x, size.y * unscale.y);
        // The outer clips' share of the sum. It has to be worked out before scrollOffset is
        // replaced, since the old value is part of the sum.
        const Vector2f outerScrollOffset = clip.globalScrollOffset - clip.scrollOffset;
        // The matrix's translation takes the place of the script's scroll offset, divided by the
        // scale because it is applied inside the matrix.
        clip.scrollOffset = Scale(Vector2f(m_Matrix.Get(0, 3), m_Matrix.Get(1, 3)), unscale);
        clip.globalScrollOffset = outerScrollOffset + clip.scrollOffset;
        // Starts afresh without the outer clip's render offset, which the other branch adds.
        clip.renderOffset = renderOffset + clip.scrollOffset + position;
    }
    else
    {
        clip.renderOffset += outerRenderOffset;
    }
    m_Clips.push_back(clip);
    Apply(event);
}

void GUIClipState::Pop(InputEvent& event)
{
    // An unmatched pop is reported and changes nothing; pop_back on an empty array would be
    // undefined.
    if (m_Clips.empty())
    {
        LogError("Invalid GUIClip stack popping");
        return;
    }
    m_Clips.pop_back();
    Apply(event);
}

void GUIClipState::PushParentClip(InputEvent& event, const Matrix4x4f& objectTransform,
                                  const Matrix4x4f& renderTransform, const Rectf& clipRect)
{
    // The forward matrices only fill the places of the inverses until the two calls below write
    // them. The new entry is not combined with the one beneath it, so its transforms must already
    // be complete.
    ParentClip clip = {objectTransform, objectTransform, renderTransform, renderTransform, clipRect};
    Matrix4x4f::Invert(objectTransform, clip.inverseObjectTransform);
    Matrix4x4f::Invert(renderTransform, clip.inverseRenderTransform);
    m_ParentClips.push_back(clip);
    Apply(event);
}

void GUIClipState::PopParentClip(InputEvent& event)
{
    if (m_ParentClips.empty())
    {
        LogError("Invalid ParentClips stack popping");
        return;
    }
    m_ParentClips.pop_back();
    Apply(event);
}

const Matrix4x4f& GUIClipState::GetParentMatrix() const
{
    return GetTopParent().objectTransform;
}
Rectf GUIClipState::GetTopmostPhysicalRect() const
{
    return GetTop().physicalRect;
}
Rectf GUIClipState::GetTopRect() const
{
    // The rectangle as it was given to Push, neither cut by outer clips nor moved, unlike
    // physicalRect.
    return GetTop().rect;
}

void GUIClipState::SetMatrix(InputEvent& event, const Matrix4x4f& matrix)
{
    // Both checks come before any member is written, so a refused matrix leaves the former one and
    // its inverse as a matching pair.
    if (!matrix.ValidTRS())
    {
        LogError("Ignoring invalid matrix assigned to GUI.matrix - the matrix needs to be a valid transform. Did you "
                 "scale by 0 on Z-axis?");
        return;
    }
    Matrix4x4f inverse;
    if (!Matrix4x4f::Invert(matrix, inverse))
    {
        LogError("Ignoring invalid matrix assigned to GUI.matrix - the matrix needs to be invertible. Did you scale by "
                 "0 on Z-axis?");
        return;
    }
    m_Matrix = matrix;
    m_InverseMatrix = inverse;
    Apply(event);
}

// --- What follows from them ---

/// The smallest rectangle around the four transformed corners.
static Rectf GetBounds(const Rectf& rect, const Matrix4x4f& matrix)
{
    // All four corners are needed, because under a rotation any of them can be the outermost.
    const Vector2f corners[] = {Project(matrix, rect.GetPosition()), Project(matrix, Vector2f(rect.GetRight(), rect.y)),
                                Project(matrix, Vector2f(rect.x, rect.GetBottom())),
                                Project(matrix, Vector2f(rect.GetRight(), rect.GetBottom()))};
    Vector2f begin = corners[0];
    Vector2f end = corners[0];
    for (const Vector2f& corner : corners)
    {
        begin = Min(begin, corner);
        end = Max(end, corner);
    }
    return Rectf(begin.x, begin.y, end.x - begin.x, end.y - begin.y);
}

static Rectf Intersect(const Rectf& a, const Rectf& b)
{
    // Rectangles that don't meet give a negative size: 0 to 10 and 20 to 30 give a start of 20 and
    // a width of -10. Callers have to test for this.
    const Vector2f begin = Max(a.GetPosition(), b.GetPosition());
    const Vector2f end = Min(Vector2f(a.GetRight(), a.GetBottom()), Vector2f(b.GetRight(), b.GetBottom()));
    return Rectf(begin.x, begin.y, end.x - begin.x, end.y - begin.y);
}

static Rectf Unite(const Rectf& a, const Rectf& b)
{
    const Vector2f begin = Min(a.GetPosition(), b.GetPosition());
    const Vector2f end = Max(Vector2f(a.GetRight(), a.GetBottom()), Vector2f(b.GetRight(), b.GetBottom()));
    return Rectf(begin.x, begin.y, end.x - begin.x, end.y - begin.y);
}

void GUIClipState::Apply(InputEvent& event)
{
    const ParentClip& parent = GetTopParent();
    // The GUI matrix acts first and the parent's transform after it. The inverse must follow at
    // once, as both updates below use it.
    m_WorldTransform = parent.objectTransform * m_Matrix;
    Matrix4x4f::Invert(m_WorldTransform, m_InverseWorldTransform);
    // The mean length of the X and Y axes, which a rotation doesn't change: scales of 2 and 4 give
    // 3.
    m_Scale = (Magnitude(m_WorldTransform.GetAxis(0)) + Magnitude(m_WorldTransform.GetAxis(1))) * 0.5F;
    // Has to run before UpdateMouse and ApplyToDevice, which both read m_VisibleRect.
    UpdateVisibleRect();
    UpdateMouse(event);
    if (event.type == InputEvent::kRepaint)
        ApplyToDevice();
}

void GUIClipState::UpdateVisibleRect()
{
    // Brings the parent's clip rectangle back into the space of physicalRect. Under a rotation
    // this is a box around it, so it can be larger than what is really visible.
    const Rectf bounds = GetBounds(GetTopParent().clipRect, m_InverseWorldTransform);
    m_VisibleRect = bounds;
    if (m_Clips.empty())
        return;
    const GUIClip& top = m_Clips.back();
    const Vector2f size = top.physicalRect.GetSize();
    // An empty clip or parent shows nothing, so the answer is a plain zero rectangle instead of a
    // sliver at some offset.
    if (size.x <= kSmallestSize || size.y <= kSmallestSize || bounds.width <= kSmallestSize ||
        bounds.height <= kSmallestSize)
    {
        m_VisibleRect = Rectf(0.0F, 0.0F, 0.0F, 0.0F);
        return;
    }
    // Moves the parent's bounds into the coordinates of the clip's contents before the two are
    // intersected. For a clip of 100 × 70 with a scroll offset of (0, -30), the visible part
    // begins at (0, 30).
    const Vector2f position = bounds.GetPosition() - top.physicalRect.GetPosition() - top.scrollOffset;
    m_VisibleRect = Intersect(Rectf(-top.scrollOffset.x, -top.scrollOffset.y, size.x, size.y),
                              Rectf(position.x, position.y, bounds.width, bounds.height));
}

void GUIClipState::UpdateMouse(InputEvent& event)
{
    const Matrix4x4f& fromScreen = GetTopParent().inverseRenderTransform;
    // Starts from the position saved by BeginOnGUI and not from the event's present one, so any
    // number of pushes and pops adds up no error.
    event.mousePosition = Clip(TransformAffine(fromScreen, m_AbsoluteMousePosition));
    // For the scroll wheel, delta is the movement of the wheel and not a difference between two
    // mouse positions, so it must stay.
    if (event.type != InputEvent::kScrollWheel)
        event.delta = event.mousePosition - Clip(TransformAffine(fromScreen, m_AbsoluteLastMousePosition));

    // This point is in the space of physicalRect, without the clip's position and scroll offset,
    // because it is compared with that rectangle below.
    const Vector2f mouse = Project(m_InverseWorldTransform, m_AbsoluteMousePosition);
    Rectf inside = GetTop().physicalRect;
    if (m_Clips.empty())
    {
        const Rectf common = Intersect(m_VisibleRect, kEverywhere);
        // Without clips the mouse may be anywhere within the usual bounds, unless the visible
        // rectangle doesn't touch them at all; then that rectangle alone counts.
        inside = common.width > 0.0F && common.height > 0.0F ? Unite(m_VisibleRect, kEverywhere) : m_VisibleRect;
    }
    m_IsMouseInside = inside.Contains(mouse.x, mouse.y);
}

static Vector2f GetTargetSize()
{
    // An active render texture takes precedence over the size of the display.
    if (const RenderTexture* target = RenderTexture::GetActive())
        return Vector2f(float(target->GetDataWidth()), float(target->GetDataHeight()));
    int32_t width = GetScreenManager().GetWidth(), height = GetScreenManager().GetHeight();
    GetDisplayRenderingSize(GetCurrentGUIDisplayIndex(), width, height);
    return Vector2f(float(width), float(height));
}

void GUIClipState::ApplyToDevice() const
{
    const GUIClip& top = GetTop();
    // The size becomes the width and height of the projection, which would have no inverse if one
    // of them were zero.
    const Vector2f size = Max(top.physicalRect.GetSize(), Vector2f(kSmallestSize, kSmallestSize));
    const Vector2f screen = GetTargetSize();
    SetGUIScreenSize(screen);
    GfxDevice* device = GetGfxDevice();
    device->SetViewport({0, 0, int(screen.x), int(screen.y)});

    // The share of the target that the clip covers: 400 pixels of 800 give 0.5.
    const Vector2f part(size.x / screen.x, size.y / screen.y);
    const Vector2f position = Scale(Project(m_WorldTransform, top.physicalRect.GetPosition() - top.renderOffset), part);
    const Vector2f scroll = Scale(Project(m_WorldTransform, -top.scrollOffset), part);
    const float pixelsPerPoint = GetGUIState().pixelsPerPoint;
    Matrix4x4f projection;
    // The larger y is passed as the bottom, so y grows downwards as the GUI expects. The extent is
    // in points: a size of 200 at 2 pixels per point spans 100.
    projection.SetOrtho(scroll.x, scroll.x + size.x / pixelsPerPoint, scroll.y + size.y / pixelsPerPoint, scroll.y,
                        -1.0F, 100.0F);
    const Matrix4x4f place(part.x, 0.0F, 0.0F, position.x, //
                           0.0F, part.y, 0.0F, position.y, //
                           0.0F, 0.0F, 1.0F, 0.0F,         //
                           0.0F, 0.0F, 0.0F, 1.0F);
    // Read from right to left: the world transform, then the placing within the target, then the
    // projection.
    const Matrix4x4f toClip = projection * place * m_WorldTransform;
    Matrix4x4f fromClip;
    Matrix4x4f::Invert(toClip, fromClip);
    SetGUIMatrices(toClip, fromClip);
    device->SetProjectionMatrix(toClip);
    // The whole transform is already in the projection matrix, so a view left from earlier drawing
    // would be applied on top of it.
    device->SetViewMatrix(Matrix4x4f::identity);
    SetGUIClipRect(m_VisibleRect);
}

// --- Passes ---

void GUIClipState::BeginOnGUI(InputEvent& event)
{
    // Both positions must be saved before Apply, which overwrites the event's mousePosition and
    // delta with values inside the clip.
    m_AbsoluteMousePosition = event.mousePosition;
    m_AbsoluteLastMousePosition = event.mousePosition - event.delta;
    m_Matrix = m_InverseMatrix = m_WorldTransform = m_InverseWorldTransform = Matrix4x4f::identity;
    m_Clips.clear();
    m_ParentClips.clear();
    Apply(event);
}

void GUIClipState::EndOnGUI(InputEvent& event)
{
    // Clips left over from an ignored or used event are dropped without a message.
    if (!m_Clips.empty() && event.type != InputEvent::kIgnore && event.type != InputEvent::kUsed)
        LogError("GUI Error: You are pushing more GUIClips than you are popping. Make sure they are balanced.");
    AbortOnGUI(event);
}

void GUIClipState::AbortOnGUI(InputEvent& event)
{
    // Frees the memory as well, unlike the clear in BeginOnGUI. The matrices and parent clips are
    // left as they are; BeginOnGUI resets them.
    m_Clips.clear_dealloc();
    m_Scale = 1.0F;
    // Gives the event back the values it had before the pass, so the next reader doesn't see
    // coordinates of a clip that is gone.
    event.mousePosition = m_AbsoluteMousePosition;
    event.delta = m_AbsoluteMousePosition - m_AbsoluteLastMousePosition;
    SetGUIScreenSize(Vector2f::kZero);
}
