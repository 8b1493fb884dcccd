/*
 * Keeps the matrices, viewports and scissor rectangles of both eyes, passes them to a device's
 * writer, and decides how many draws an object takes. Matrices live twice: as they were set, for
 * reading back, and in blocks laid out like the shaders' constant buffers, from which single
 * values are sent on by byte offset. Init has to come first, because the device is null until
 * then. Around a draw, BeginDraw blanks an inactive eye in the instancing and multiview modes,
 * Draw follows the single-pass mode, and EndDraw puts the blanked matrices back.
 */
#include "Runtime/GfxDevice/StereoGlobalsState.h"

#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>

namespace
{
/// The default writer.
struct NullStereoGlobalsWriter final : StereoGlobalsWriter
{
} s_NullStereoGlobalsWriter;

FastPropertyName s_Mono("QuarnStereoGlobals");
FastPropertyName s_LeftRight("QuarnStereoGlobals_LeftRight");
FastPropertyName s_MonoIndex("QuarnStereoEyeIndex");
FastPropertyName s_LeftIndex("QuarnEyeIndex_Left");
FastPropertyName s_RightIndex("QuarnEyeIndex_Right");

// Mono maps to 0, so it shares the left eye's slot in every pair.
uint32_t GetEyeIndex(uint32_t eye)
{
    return eye == kStereoEyeRight ? 1 : 0;
}

// The byte offset of one eye's matrix within a pair. The right eye's viewProjection, for example,
// lies at 384 + 1 * 64 = 448.
uint32_t GetOffset(size_t pair, uint32_t eye)
{
    return uint32_t(pair + eye * sizeof(Matrix4x4f));
}
} // namespace

#define EYE_OFFSET(member, eye) GetOffset(offsetof(StereoGlobalsBlock, member), eye)

// Starts with the writer that does nothing, so m_Writer is never null and needs no checks. The
// blocks start as zeros, unlike the matrices in m_Eyes, which start as identity.
StereoGlobalsState::StereoGlobalsState() : m_Writer(&s_NullStereoGlobalsWriter)
{
    memset(static_cast<void*>(&m_MonoGlobals), 0, sizeof(m_MonoGlobals));
    memset(static_cast<void*>(&m_StereoGlobals), 0, sizeof(m_StereoGlobals));
}

void StereoGlobalsState::TakeUpState(const StereoGlobalsState& other)
{
    // The assignment below copies every member, so the two that tie this object to its own device
    // are kept aside and put back. Nothing is sent to the writer here.
    StereoGlobalsWriter* const writer = m_Writer;
    GfxDevice* const device = m_Device;
    *this = other;
    m_Writer = writer;
    m_Device = device;
}

void StereoGlobalsState::Init(StereoGlobalsWriter* writer, GfxDevice& device)
{
    if (writer)
        m_Writer = writer;
    m_Device = &device;
    // The first two numbers are the scale and the last two the offset: here the picture fills the
    // whole target.
    m_MonoGlobals.textureScaleOffset[0] = m_MonoGlobals.textureScaleOffset[1] = Vector4f(1, 1, 0, 0);
    m_Writer->RegisterBuffer(kStereoGlobalsMono, s_Mono.index, m_MonoGlobals);
    // Side by side
    m_StereoGlobals.textureScaleOffset[0] = Vector4f(0.5F, 1, 0, 0);
    // The right eye's picture begins at half the width: x = 0.25 lands at 0.25 * 0.5 + 0.5 =
    // 0.625.
    m_StereoGlobals.textureScaleOffset[1] = Vector4f(0.5F, 1, 0.5F, 0);
    m_Writer->RegisterBuffer(kStereoGlobalsLeftRight, s_LeftRight.index, m_StereoGlobals);
    // Left and right name the same buffer, since one block holds both eyes.
    device.SetStereoConstantBuffers(s_LeftRight.index, s_LeftRight.index, s_Mono.index, sizeof(StereoGlobalsBlock));

    // The eye that a draw is for, as buffers that never change
    constexpr uint32_t kEyeIndices[][4] = {{0}, {1}, {0}};
    constexpr uint32_t kSize = sizeof(kEyeIndices[0]);
    const FastPropertyName* const names[] = {&s_LeftIndex, &s_RightIndex, &s_MonoIndex};
    if (device.GetRenderer() != kGfxDeviceDirect3D12 && device.GetRenderer() != kGfxDeviceVulkan)
        for (size_t i = 0; i < std::size(names); ++i)
            device.UpdateConstantBuffer(GetNamedConstantBuffer(names[i]->index, kSize), kEyeIndices[i], kSize);
    // Here each eye does have a buffer of its own, and mono reads index 0 like the left eye. The
    // names are bound on every renderer, also on the two whose buffers aren't filled above.
    device.SetStereoConstantBuffers(s_LeftIndex.index, s_RightIndex.index, s_MonoIndex.index, kSize);

    device.SetSinglePassStereo(kSinglePassStereoNone);
    m_CurrentEye = kStereoEyeMono;
    device.SetStereoActiveEye(kStereoActiveEyeBoth);
}

// --- Matrices ---

const Matrix4x4f* StereoGlobalsState::Find(uint32_t eye, uint32_t kind) const
{
    const EyeMatrices& matrices = m_Eyes[GetEyeIndex(eye)];
    switch (kind)
    {
    case kStereoProjection:
        return &matrices.projection;
    case kStereoView:
        return &matrices.view;
    case kStereoViewProjection:
        return &matrices.viewProjection;
    case kStereoWorldToCamera:
        return &matrices.worldToCamera;
    case kStereoCameraToWorld:
        return &matrices.cameraToWorld;
    case kStereoCameraProjection:
        return &matrices.cameraProjection;
    case kStereoCameraInvProjection:
        return &matrices.cameraInvProjection;
    default:
        return nullptr;
    }
}

// Changes only m_Eyes, except that a new view also brings the view-projection up to date. A new
// projection doesn't, so it must be stored before the view, or the product keeps using the old
// one.
void StereoGlobalsState::StoreEyeMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix, bool skipUpload)
{
    auto* target = const_cast<Matrix4x4f*>(Find(eye, kind));
    // The view-projection is refused because it is derived from the other two. The eye needs its
    // own check, since Find treats any number but the right eye's as the left eye.
    if (!target || kind == kStereoViewProjection || eye > kStereoEyeMono)
    {
        LogError("Trying to set an unsupported stereo matrix.");
        return;
    }
    *target = matrix;
    if (kind == kStereoProjection)
    {
        Matrix4x4f& deviceProjection = m_Eyes[GetEyeIndex(eye)].deviceProjection;
        deviceProjection = matrix;
        m_Device->ConvertToDeviceProjection(deviceProjection);
    }
    else if (kind == kStereoView)
        UpdateViewProjection(eye, skipUpload);
}

// Writes to the shaders' blocks and leaves the matrices that GetStereoMatrix reads as they are;
// those come from StoreEyeMatrix. The block and the writer's buffer are changed together, so that
// a later push, pop or flip starts from what shaders see.
void StereoGlobalsState::SetStereoMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix)
{
    const bool isMono = eye == kStereoEyeMono;
    const StereoGlobalsBuffer buffer = isMono ? kStereoGlobalsMono : kStereoGlobalsLeftRight;
    StereoGlobalsBlock& block = isMono ? m_MonoGlobals : m_StereoGlobals;
    const uint32_t i = GetEyeIndex(eye);
    const auto write = [&](Matrix4x4f(&pair)[2], uint32_t offset, const Matrix4x4f& value)
    {
        pair[i] = value;
        m_Writer->WriteMatrix(buffer, offset, value);
    };
    Matrix4x4f converted = matrix;
    // An eye out of range is turned into a kind that has no case, so both mistakes end in the same
    // error.
    switch (eye > kStereoEyeMono ? kStereoViewProjection : kind)
    {
    case kStereoProjection:
        m_Device->ConvertToDeviceProjection(converted);
        return write(block.projection, EYE_OFFSET(projection, i), converted);
    case kStereoView:
        write(block.view, EYE_OFFSET(view, i), matrix);
        // The inverse is derived here, so a caller never sets it. This relies on the view being an
        // affine matrix.
        Matrix4x4f::Invert3DAffine(matrix, converted);
        write(block.invView, EYE_OFFSET(invView, i), converted);
        return UpdateViewProjection(eye, false);
    case kStereoWorldToCamera:
        return write(block.worldToCamera, EYE_OFFSET(worldToCamera, i), matrix);
    case kStereoCameraToWorld:
        write(block.cameraToWorld, EYE_OFFSET(cameraToWorld, i), matrix);
        // The camera's position is the translation of its camera-to-world matrix, so the two are
        // always sent together.
        block.cameraPosition[i] = Vector4f(matrix.GetPosition(), 1);
        return m_Writer->WriteVector(buffer,
                                     uint32_t(offsetof(StereoGlobalsBlock, cameraPosition) + i * sizeof(Vector4f)),
                                     block.cameraPosition[i]);
    case kStereoCameraProjection:
        return write(block.cameraProjection, EYE_OFFSET(cameraProjection, i), matrix);
    case kStereoCameraInvProjection:
        return write(block.cameraInvProjection, EYE_OFFSET(cameraInvProjection, i), matrix);
    default:
        LogError("Invalid param to SetStereoMatrix()");
    }
}

void StereoGlobalsState::GetStereoMatrix(uint32_t eye, uint32_t kind, Matrix4x4f& matrix) const
{
    if (const Matrix4x4f* found = Find(eye, kind))
        matrix = *found;
    else
        LogError("Trying to get an unsupported stereo matrix.");
}

// Works out two products: one from m_Eyes for reading back, and one from the block for shaders.
// The block's product uses the block's own projection and view, which SetStereoMatrix fills.
void StereoGlobalsState::UpdateViewProjection(uint32_t eye, bool skipUpload)
{
    const uint32_t i = GetEyeIndex(eye);
    EyeMatrices& matrices = m_Eyes[i];
    matrices.viewProjection = matrices.deviceProjection * matrices.view;
    if (skipUpload)
        return;
    const bool isMono = eye >= kStereoEyeMono;
    StereoGlobalsBlock& block = isMono ? m_MonoGlobals : m_StereoGlobals;
    block.viewProjection[i] = block.projection[i] * block.view[i];
    m_Writer->WriteMatrix(isMono ? kStereoGlobalsMono : kStereoGlobalsLeftRight, EYE_OFFSET(viewProjection, i),
                          block.viewProjection[i]);
}

void StereoGlobalsState::PopStereoGlobals()
{
    // A pop without a push is ignored.
    if (m_SavedStereoGlobals.empty())
        return;
    m_StereoGlobals = m_SavedStereoGlobals.back();
    m_SavedStereoGlobals.pop_back();
    // Any matrix may differ from the saved block, so the whole buffer is sent. The matrices in
    // m_Eyes are not part of what is saved.
    m_Writer->UploadBuffer(kStereoGlobalsLeftRight, m_StereoGlobals);
}

// The device's own matrices go straight to the writer. m_MonoGlobals doesn't take them up, so it
// can differ from the buffer afterwards.
void StereoGlobalsState::WriteMonoViewMatrices()
{
    const Matrix4x4f& invView = m_Device->GetBuiltinParams().matrices[kShaderMatMatrixInvV];
    m_Writer->WriteMatrix(kStereoGlobalsMono, EYE_OFFSET(view, 0), m_Device->GetViewMatrix());
    m_Writer->WriteMatrix(kStereoGlobalsMono, EYE_OFFSET(invView, 0), invView);
    WriteMonoViewProjectionMatrix();
}

void StereoGlobalsState::WriteMonoProjectionMatrix()
{
    m_Writer->WriteMatrix(kStereoGlobalsMono, EYE_OFFSET(projection, 0), m_Device->GetDeviceProjectionMatrix());
}

void StereoGlobalsState::WriteMonoViewProjectionMatrix()
{
    const Matrix4x4f& viewProjection = m_Device->GetBuiltinParams().matrices[kShaderMatMatrixVP];
    m_Writer->WriteMatrix(kStereoGlobalsMono, EYE_OFFSET(viewProjection, 0), viewProjection);
}

// Negates the second row of each eye's projection, which turns y around in clip space. The flip is
// relative to the present state: a second call undoes the first, so call it once for each change.
void StereoGlobalsState::ApplyProjectionFlip()
{
    WriteMonoProjectionMatrix();
    WriteMonoViewProjectionMatrix();
    if (m_Device->GetSinglePassStereo() == kSinglePassStereoNone)
        return;
    for (uint32_t eye = 0; eye < 2; ++eye)
    {
        Matrix4x4f& projection = m_StereoGlobals.projection[eye];
        projection.SetRow(1, -projection.GetRow(1));
        // The copy in m_Eyes must follow before UpdateViewProjection, which multiplies both
        // copies.
        m_Eyes[eye].deviceProjection = projection;
        m_Writer->WriteMatrix(kStereoGlobalsLeftRight, EYE_OFFSET(projection, eye), projection);
        UpdateViewProjection(eye, false);
    }
}

// --- Rectangles and modes ---

void StereoGlobalsState::SetEyeViewport(uint32_t eye, const RectInt& viewport, bool defer)
{
    m_EyeViewports[eye & 1] = viewport;
    // A deferred viewport is still stored, and ApplyEyeRects uses it at the next change of eyes.
    if (!defer && m_Device->GetSinglePassStereo() == kSinglePassStereoSideBySide && m_CurrentEye == eye)
        m_Writer->SetViewport(viewport);
}

void StereoGlobalsState::SetScissorRects(const RectInt (&rects)[2])
{
    m_Writer->SetScissorRects(rects);
    m_EyeScissorRects[0] = rects[0];
    m_EyeScissorRects[1] = rects[1];
    m_Writer->SetScissorRect(rects[GetEyeIndex(m_CurrentEye)]);
}

void StereoGlobalsState::SetSinglePassStereo(SinglePassStereo mode)
{
    m_CurrentEye = mode == kSinglePassStereoNone ? kStereoEyeMono : kStereoEyeLeft;
    // The device still reports the old mode here. That is how leaving side by side is noticed,
    // where the viewport of one eye has to give way to the device's own.
    if (mode == kSinglePassStereoSideBySide)
        m_Writer->SetViewport(m_EyeViewports[0]);
    else if (mode == kSinglePassStereoNone && m_Device->GetSinglePassStereo() == kSinglePassStereoSideBySide)
        m_Writer->SetViewport(m_Device->GetViewport());
}

void StereoGlobalsState::ApplyEyeRects(uint32_t eye)
{
    m_Writer->SetViewport(m_EyeViewports[eye]);
    if (m_Device->IsScissorEnabled())
        m_Writer->SetScissorRect(m_EyeScissorRects[eye]);
}

// Draws. One draw for both eyes shows an object to one of them alone if the other's matrices are all 0.

bool StereoGlobalsState::SkipsAnEye() const
{
    const uint32_t mode = m_Device->GetSinglePassStereo();
    return m_Device->GetStereoActiveEye() != kStereoActiveEyeBoth &&
           (mode == kSinglePassStereoInstancing || mode == kSinglePassStereoMultiview);
}

void StereoGlobalsState::WriteSkippedEye(const Matrix4x4f& projection, const Matrix4x4f& viewProjection)
{
    // Picks the eye that is not active: left alone is 1, and 1 & 1 gives slot 1, the right eye;
    // right alone is 2, and 2 & 1 gives slot 0, the left.
    const uint32_t eye = m_Device->GetStereoActiveEye() & 1;
    m_Writer->WriteMatrix(kStereoGlobalsLeftRight, EYE_OFFSET(projection, eye), projection);
    m_Writer->WriteMatrix(kStereoGlobalsLeftRight, EYE_OFFSET(viewProjection, eye), viewProjection);
}

void StereoGlobalsState::BeginDraw()
{
    constexpr uint32_t kLeft = 1, kRight = 2;
    const uint32_t eyes = m_Device->GetStereoActiveEye();
    if (SkipsAnEye())
    {
        static constexpr Matrix4x4f kZero(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
        // The left eye is the first instance, so it can be drawn with one. The right eye is the
        // second and still needs both, with the first one blanked.
        m_DoubleInstance = eyes != kLeft;
        // Only the writer's buffer gets the zeros. m_StereoGlobals keeps the real matrices for
        // EndDraw.
        WriteSkippedEye(kZero, kZero);
        if (eyes == kRight)
            ApplyEyeRects(kStereoEyeRight);
    }
    const GfxDeviceType renderer = m_Device->GetRenderer();
    if (m_Device->GetSinglePassStereo() == kSinglePassStereoSideBySide && m_CurrentEye != kStereoEyeMono &&
        (renderer == kGfxDeviceVulkan || renderer == kGfxDeviceMetal))
        m_Writer->SetViewport(m_EyeViewports[m_CurrentEye]);
    m_Writer->SetActiveEye(m_CurrentEye, false);
}

// Undoes BeginDraw. The mode and the active eye must be the same as they were there, or the wrong
// slot is restored.
void StereoGlobalsState::EndDraw()
{
    constexpr uint32_t kRight = 2;
    if (!SkipsAnEye())
        return;
    const uint32_t eyes = m_Device->GetStereoActiveEye();
    m_DoubleInstance = true;
    WriteSkippedEye(m_StereoGlobals.projection[eyes & 1], m_StereoGlobals.viewProjection[eyes & 1]);
    if (eyes == kRight)
        ApplyEyeRects(kStereoEyeLeft);
}

void StereoGlobalsState::Draw(const void* arguments)
{
    constexpr int32_t kPluginDrawsBothEyes = 8;
    const uint32_t eyes = m_Device->GetStereoActiveEye();
    switch (m_Device->GetSinglePassStereo())
    {
    case kSinglePassStereoNone:
        return m_Writer->Draw(arguments, std::max(m_Device->GetInstanceMultiplier(), 1U));
    case kSinglePassStereoSideBySide:
        // One draw is enough when a plugin says that it covers both eyes.
        if (eyes == kStereoActiveEyeBoth && QueryRenderingExtensions(kPluginDrawsBothEyes, kQueryAnyoneAgrees))
            return m_Writer->Draw(arguments, 1);
        // The active eyes are a bit mask: bit 0 is left and bit 1 is right.
        if (eyes & 1 << m_CurrentEye)
            m_Writer->Draw(arguments, 1);
        // With both eyes active, objects are drawn left-right, right-left, left-right, which takes
        // one switch for each object instead of two.
        if (eyes & 1 << (m_CurrentEye ^ 1))
        {
            ToggleEye(); // the next object begins with this eye
            m_Writer->Draw(arguments, 1);
        }
        return;
    case kSinglePassStereoInstancing:
        return m_Writer->Draw(arguments, m_DoubleInstance ? 2 : 1);
    case kSinglePassStereoMultiview:
        return m_Writer->Draw(arguments, 1);
    }
}

void StereoGlobalsState::ToggleEye()
{
    m_CurrentEye = m_CurrentEye == kStereoEyeLeft ? kStereoEyeRight : kStereoEyeLeft;
    // The rectangles must change before the writer hears of the new eye and before the second
    // draw, or that draw would land in the first eye's half.
    ApplyEyeRects(m_CurrentEye);
    m_Writer->SetActiveEye(m_CurrentEye, true);
}
