#pragma once

#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Math/RectInt.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

#include <cstdint>

class Camera;
class GfxDevice;
class RenderTexture;
class Texture;
struct GlobalShaderProperties;
enum SinglePassStereo : uint32_t;

// Puts the graphics device into a known state for what lies flat on the screen, and back. x goes to the right, y up,
// from the lower left corner.
//
//     SavedDeviceMatrices saved(device);
//     SetupDisplayPixelViewport(device, display);
//     ... draws ...
//
// On the thread that uses the device.

// --- Matrices ---

/// The target goes from (0, 0) to (1, 1).
void LoadFullScreenOrthoMatrix(GfxDevice& device, float zNear = -1, float zFar = 100);
/// Does the same for both eyes.
void LoadFullScreenOrthoMatrixStereo(GfxDevice& device, float zNear = -1, float zFar = 100);
/// Sizes are in pixels. Without `setViewIdentity`, the present view stays.
void LoadPixelOrthoMatrix(const Rectf& rect, GfxDevice& device, bool setViewIdentity);
/// Makes the whole image of a display the viewport, and returns it.
Rectf SetupDisplayPixelViewport(GfxDevice& device, int32_t display);

/// The parts of the left and the right eye's picture that DrawScreenQuad covers. Cameras without stereo use the first.
using ScreenParts = Rectf[2];
constexpr ScreenParts kWholeScreen = {{0, 0, 1, 1}, {0, 0, 1, 1}};

/// Covers a part of the target, which goes from (0, 0) to (1, 1). If both eyes are drawn at once, each has such a
/// target. Shaders get the way from the camera to each corner as its normal. `channels` are what the pass reads.
void DrawScreenQuad(GfxDevice& device, Camera& camera, const ScreenParts& parts, uint32_t channels);

// --- Rectangles of whole pixels ---

/// Moves each edge to the nearest pixel.
RectInt RectfToRectInt(const Rectf& rect);
/// The pixels of a part, which goes from 0 to 1, of a target that is this large.
RectInt GetPixelsOfPart(const Rectf& part, int width, int height);
void SetGLViewport(const Rectf& rect);

// --- Planes ---

/// For projections whose far plane may lie at infinity: that plane then faces up, and has everything inside.
void ExtractProjectionPlanesRobust(const Matrix4x4f& worldToProjection, Plane (&planes)[6]);
/// Sets the planes by which shaders cull, from the present matrices.
void UpdateDeviceFrustumPlanes(GfxDevice& device);
/// Turns billboards towards the camera whose view is set.
void SetupBillboardParams(GfxDevice& device, GlobalShaderProperties& shaderContext);

// --- Points. z is the distance in front of the camera. False, and zero, for what has no place there. ---

bool ProjectWorldPointToScreen(const Vector3f& point, const Matrix4x4f& cameraToWorld, const Matrix4x4f& worldToClip,
                               const RectInt& viewport, Vector3f& out);
/// Gives the way from the camera to the point, which is exact wherever the camera is in the world.
bool UnprojectScreenPointToWorld(const Vector3f& screen, const Matrix4x4f& cameraToWorld,
                                 const Matrix4x4f& clipToCamera, const RectInt& viewport, Vector3f& out);

/// Draws into the whole texture from now on: into all slices, if each eye has its own.
void SetActiveForAllEyes(RenderTexture& texture);

// --- Scopes, which put everything back at the end ---

/// The device's view and projection.
class SavedViewProjectionMatrices
{
public:
    explicit SavedViewProjectionMatrices(GfxDevice& device);
    SavedViewProjectionMatrices(const SavedViewProjectionMatrices&) = delete;
    ~SavedViewProjectionMatrices();

private:
    GfxDevice& m_Device;
    const Matrix4x4f m_View;
    const Matrix4x4f m_Projection;
};

/// Saves the world matrix, too.
class SavedDeviceMatrices
{
public:
    explicit SavedDeviceMatrices(GfxDevice& device) : m_World(device), m_ViewProjection(device) {}

private:
    struct SavedWorldMatrix
    {
        explicit SavedWorldMatrix(GfxDevice& device);
        SavedWorldMatrix(const SavedWorldMatrix&) = delete;
        ~SavedWorldMatrix();

        GfxDevice& device;
        const Matrix4x4f matrix;
    };

    SavedWorldMatrix m_World; // comes back last: a new view resets it
    SavedViewProjectionMatrices m_ViewProjection;
};

/// Saves both eyes' constants while they are drawn in one pass.
class StereoStateScope
{
public:
    explicit StereoStateScope(GfxDevice& device);
    StereoStateScope(const StereoStateScope&) = delete;
    ~StereoStateScope();

private:
    GfxDevice& m_Device;
    const bool m_IsSaved;
};

/// A render pipeline of the game's own asks by a keyword for both eyes in one pass. While this lives, the device draws
/// so, too.
class SinglePassStereoScope
{
public:
    SinglePassStereoScope(GfxDevice& device, const GlobalShaderProperties& shaderContext);
    SinglePassStereoScope(const SinglePassStereoScope&) = delete;
    ~SinglePassStereoScope();

private:
    GfxDevice& m_Device;
    bool m_IsChanged = false;
};

/// Interrupts the drawing of both eyes in one pass, in order to draw something only once that neither of them sees,
/// such as a light's shadow map. Create one on the stack for that time.
class SinglePassStereoPause
{
public:
    SinglePassStereoPause(GfxDevice& device, GlobalShaderProperties& shaderContext);
    SinglePassStereoPause(const SinglePassStereoPause&) = delete;
    ~SinglePassStereoPause();

private:
    GfxDevice& m_Device;
    GlobalShaderProperties& m_ShaderContext;
    const SinglePassStereo m_Mode;
};

/// The keyword by which shaders know how both eyes are drawn at once.
BuiltinKeyword GetKeywordOfStereoMode(SinglePassStereo mode);

/// Prepares copies from one texture to another: they are drawn for both eyes if the destination is for both, and over
/// the whole target. A copy into one slice is for one eye. Create one on the stack around them.
class StereoBlitScope
{
public:
    /// The slice is -1 for all of them.
    StereoBlitScope(GfxDevice& device, GlobalShaderProperties& shaderContext, const Texture* source,
                    const RenderTexture* destination, int32_t destinationSlice);
    StereoBlitScope(const StereoBlitScope&) = delete;
    ~StereoBlitScope();

    /// The way in which the copy is drawn.
    SinglePassStereo GetMode() const { return m_Mode; }

private:
    void SetKeyword(SinglePassStereo mode, bool enabled);

    GfxDevice& m_Device;
    GlobalShaderProperties& m_ShaderContext;
    SinglePassStereo m_Mode;
    const SinglePassStereo m_SavedMode;
    const uint32_t m_SavedEye;
    bool m_IsFlipSuppressed = false;
    bool m_HasStereoMatrices = false; // where eyes were drawn at once, shaders may go on to read them
};
