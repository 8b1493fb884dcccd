#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/RectInt.h"

class GfxDevice;
enum SinglePassStereo : uint32_t;

enum StereoEye : uint32_t
{
    kStereoEyeLeft,
    kStereoEyeRight,
    kStereoEyeMono
};

/// The built-in matrices that each eye has of its own. The numbers are those of the shader parameters.
enum StereoMatrixKind : uint32_t
{
    kStereoProjection = 0,
    kStereoView = 1,
    kStereoViewProjection = 3,
    kStereoWorldToCamera = 4,
    kStereoCameraToWorld = 5,
    kStereoCameraProjection = 16,
    kStereoCameraInvProjection = 17
};

/// A constant buffer as shaders read it. Each pair has the left eye first.
struct StereoGlobalsBlock
{
    Matrix4x4f projection[2]; ///< as the device wants it
    Matrix4x4f view[2];
    Matrix4x4f invView[2];
    Matrix4x4f viewProjection[2];
    Matrix4x4f cameraProjection[2];
    Matrix4x4f cameraInvProjection[2];
    Matrix4x4f worldToCamera[2];
    Matrix4x4f cameraToWorld[2];
    Vector4f cameraPosition[2];
    Vector4f textureScaleOffset[2]; ///< where the eye's picture lies in the target
};
static_assert(sizeof(StereoGlobalsBlock) == 1088);

enum StereoGlobalsBuffer : uint32_t
{
    kStereoGlobalsMono,     ///< "QuarnStereoGlobals"
    kStereoGlobalsLeftRight ///< "QuarnStereoGlobals_LeftRight"
};

/// A device's way of making stereo rendering happen. It has its own copy of the buffers, and never writes into what it
/// is given. This base class does nothing.
class StereoGlobalsWriter
{
public:
    // These are for the eye that is drawn now
    virtual void SetViewport(const RectInt& viewport) {}
    virtual void SetScissorRects(const RectInt (&rects)[2]) {} ///< for both eyes
    virtual void SetScissorRect(const RectInt& rect) {}
    /// `isSwitched` says that it happens between two draws that the engine asked for as one.
    virtual void SetActiveEye(uint32_t eye, bool isSwitched) {}

    virtual void RegisterBuffer(StereoGlobalsBuffer buffer, uint32_t nameID, const StereoGlobalsBlock& block) {}
    virtual void UploadBuffer(StereoGlobalsBuffer buffer, const StereoGlobalsBlock& block) {}
    virtual void WriteMatrix(StereoGlobalsBuffer buffer, uint32_t offset, const Matrix4x4f& matrix) {}
    virtual void WriteVector(StereoGlobalsBuffer buffer, uint32_t offset, const Vector4f& vector) {}

    /// `arguments` are the device's own, as it gave them to StereoGlobalsState::Draw.
    virtual void Draw(const void* arguments, uint32_t instanceMultiplier) {}

protected:
    ~StereoGlobalsWriter() = default;
};

/// A device's half of stereo rendering: the matrices and rectangles of the eyes, the constant buffers that shaders read
/// them from, and how many draws it takes until both eyes have seen an object.
///
/// A device that draws gives it a writer, and leads its draws through it:
///
///     m_StereoState.Init(this, *this);
///     ...
///     m_StereoState.BeginDraw();
///     m_StereoState.Draw(&arguments);   // calls the writer's Draw, once or twice
///     m_StereoState.EndDraw();
///
/// The client device keeps one for the matrices alone. Only the thread that uses the device may use it.
class StereoGlobalsState
{
public:
    StereoGlobalsState();

    /// Without a writer, the present one stays.
    void Init(StereoGlobalsWriter* writer, GfxDevice& device);
    /// Goes on in another device's state.
    void TakeUpState(const StereoGlobalsState& other);

    // Matrices. The mono eye shares the left one's, but has a buffer of its own.

    /// Stores a matrix for GetStereoMatrix. `skipUpload` doesn't tell the shaders.
    void StoreEyeMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix, bool skipUpload);
    /// Also tells the shaders.
    void SetStereoMatrix(uint32_t eye, uint32_t kind, const Matrix4x4f& matrix);
    void GetStereoMatrix(uint32_t eye, uint32_t kind, Matrix4x4f& matrix) const;
    /// Works it out from the projection and the view, of which the camera sets the projection first.
    void UpdateViewProjection(uint32_t eye, bool skipUpload);
    /// Sets whether the device's own view and projection become those of both eyes.
    void SetMirrorToEyes(bool mirror) { m_MirrorToEyes = mirror; }
    bool GetMirrorToEyes() const { return m_MirrorToEyes; }

    // These keep what shaders read for both eyes. Each pop ends a push.
    void PushStereoGlobals() { m_SavedStereoGlobals.push_back(m_StereoGlobals); }
    void PopStereoGlobals();

    /// With `defer`, another device applies it.
    void SetEyeViewport(uint32_t eye, const RectInt& viewport, bool defer);
    const RectInt& GetEyeViewport(uint32_t eye) const { return m_EyeViewports[eye & 1]; }
    void SetScissorRects(const RectInt (&rects)[2]);

    /// Call it before the device itself takes up the mode.
    void SetSinglePassStereo(SinglePassStereo mode);
    /// Returns kStereoEyeMono while there is no single pass for both eyes.
    uint32_t GetCurrentEye() const { return m_CurrentEye; }

    // Devices that draw call these after they have changed their own matrices

    void WriteMonoViewMatrices();
    void WriteMonoProjectionMatrix();
    void WriteMonoViewProjectionMatrix();
    /// Turns the eyes' pictures upside down.
    void ApplyProjectionFlip();

    // Devices call these before and after each draw

    void BeginDraw();
    void Draw(const void* arguments);
    void EndDraw();
    void ToggleEye();

private:
    struct EyeMatrices
    {
        Matrix4x4f projection = Matrix4x4f::identity; // as it was set
        Matrix4x4f deviceProjection = Matrix4x4f::identity;
        Matrix4x4f view = Matrix4x4f::identity;
        Matrix4x4f viewProjection = Matrix4x4f::identity;
        Matrix4x4f worldToCamera = Matrix4x4f::identity;
        Matrix4x4f cameraToWorld = Matrix4x4f::identity;
        Matrix4x4f cameraProjection = Matrix4x4f::identity;
        Matrix4x4f cameraInvProjection = Matrix4x4f::identity;
    };

    const Matrix4x4f* Find(uint32_t eye, uint32_t kind) const;
    bool SkipsAnEye() const;
    void WriteSkippedEye(const Matrix4x4f& projection, const Matrix4x4f& viewProjection);
    void ApplyEyeRects(uint32_t eye);

    StereoGlobalsBlock m_MonoGlobals;
    StereoGlobalsBlock m_StereoGlobals;
    dynamic_array<StereoGlobalsBlock> m_SavedStereoGlobals;
    RectInt m_EyeViewports[2];
    RectInt m_EyeScissorRects[2];
    EyeMatrices m_Eyes[2];
    uint32_t m_CurrentEye = kStereoEyeMono;
    StereoGlobalsWriter* m_Writer;
    GfxDevice* m_Device = nullptr;
    bool m_MirrorToEyes = false;
    bool m_DoubleInstance = true; // off while instancing draws the left eye alone
};
