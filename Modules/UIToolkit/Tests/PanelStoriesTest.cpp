/*
 * Plays random stories of changes to seven elements and compares the picture from a renderer that
 * lived through them with that from a new one. For each frame, PanelRenderer converts the meshes
 * that changed, nudges those that only moved and leaves the others, then draws the tree of
 * elements with scissors and stencil masks. It reaches the device through the calls that scripts
 * use. The new renderer orders its buffers the other way round, so a picture that depends on an
 * element's place in them would differ as well.
 */
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/Renderer/MeshJobs.h"
#include "Modules/UIToolkit/Shapes/MeshBuilder.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackData.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Mono/TrenoxFunctions.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DeviceConnection.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/Picture.h"
#include "Tests/Support/RenderingManagers.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ToldStory.h"

#include <cstddef>

// Elements of a panel change while they are shown. As the toolkit's renderer in scripts does it, all share two buffers,
// in which only that is written again which has changed. The panel looks like one that is drawn for the first time.

namespace
{
constexpr int kWidth = 120, kHeight = 80;
constexpr int kElementCount = 7;

/// Calls the toolkit as scripts do.
template <class Result = void, class... A>
Result Call(const char* name, A... arguments)
{
    // The function's signature is made up from the arguments as they are passed, and nothing
    // compares it with the native one. Each argument must therefore have the exact type expected
    // there, and structs go by pointer.
    const auto call = trenox_resolve_icall((std::string("QuarnEngine.UIElements.UIR.Utility::") + name).c_str());
    return reinterpret_cast<Result (*)(A...)>(call)(arguments...);
}

// Keeps an element's state as small numbers, so that a story can change any property by its index
// to any value from 0 to 15. The readers map each value to one of their choices, mostly by a
// remainder.
struct Element
{
    enum Property
    {
        kShape,
        kSize,
        kRadius,
        kColor,
        kPlace, // the mesh stays from here on
        kTurn,
        kScale,
        kParent,
        kClip,
        kIsHidden,
        kPropertyCount
    };
    // In the order of Property, which indexes it when a story is told.
    static constexpr const char* kNames[] = {"shape", "size",  "radius", "colour",   "place",
                                             "turn",  "scale", "parent", "clipping", "hiding"};

    Rectf GetRect() const
    {
        constexpr Vector2f kSizes[] = {{60, 40}, {24, 50}, {80, 16}, {10, 10}};
        const Vector2f size = kSizes[values[kSize] % 4];
        return Rectf(0, 0, size.x, size.y);
    }
    // Compares the values before kPlace only. A property that shapes the mesh has to stand before
    // kPlace in the enum, or its change would not lead to a new mesh.
    bool HasSameMesh(const Element& other) const { return std::equal(values, values + kPlace, other.values); }
    Matrix4x4f GetMatrix() const
    {
        constexpr float kScales[] = {1, 1, 2, 0.5F}, kAngles[] = {0, 0, 0, 0.4F};
        const float scale = kScales[values[kScale] % 4];
        Matrix4x4f matrix;
        // The place counts through a grid of four columns: 13 gives x = 1 * 12 and y = 3 * 8.
        matrix.SetTRS(Vector3f(float(values[kPlace] % 4 * 12), float(values[kPlace] / 4 * 8), 0),
                      EulerToQuaternion({0, 0, kAngles[values[kTurn] % 4]}), Vector3f(scale, scale, 1));
        return matrix;
    }

    int values[kPropertyCount] = {};
};

MeshWriteData MakeMesh(const Element& element, UIPainter2D& painter)
{
    const Rectf rect = element.GetRect();
    const int color = element.values[Element::kColor];
    const float radius = float(element.values[Element::kRadius] % 4) * 5;
    // Even colours are translucent, so a wrong order or a second coat of paint shows. Colour 5
    // gives red 1, green 0.5 and alpha 1.
    RectParams params{.rect = rect,
                      .subRect = Rectf(0, 0, 1, 1),
                      .uv = Rectf(0, 0, 0, 0),
                      .uvRegion = Rectf(0, 0, 1, 1),
                      .color = ColorRGBAf(float(color % 3) / 2, float(color / 3 % 3) / 2, 1, color % 2 ? 1 : 0.6F)};
    params.radii.fill(Vector2f(radius, radius));
    switch (element.values[Element::kShape] % 5)
    {
    case 0:
        return MeshBuilder::MakeSolidRect(params, 0);
    case 1:
        params.uv = Rectf(0, 0, 1, 1);
        params.textureSize = Vector2f(8, 8);
        params.texelsPerSlice = params.sliceScale = 1;
        // A radius also switches on the slices, so both kinds of textured rectangle come up.
        if (radius > 0)
            params.slices.fill(2);
        return MeshBuilder::MakeTexturedRect(params, 0);
    case 2:
    {
        BorderParams border{.rect = rect, .widths = {1, 4, 2, 3}, .radii = params.radii};
        border.colors.fill(params.color);
        return MeshBuilder::MakeBorder(border, 0);
    }
    default:
        // One painter serves all elements, so the settings and the path of the one before have to
        // go first.
        painter.Reset();
        painter.fillColor = params.color;
        painter.SetStrokeColor(params.color);
        painter.lineWidth = 3;
        painter.BeginPath();
        painter.MoveTo({0, rect.height});
        painter.ArcTo({0, 0}, {rect.width, 0}, radius);
        painter.LineTo({rect.width, rect.height / 2});
        return element.values[Element::kShape] % 5 == 3 ? painter.Stroke() : painter.Fill(UIPainter2D::kNonZero);
    }
}

/// The buffers that the renderer keeps between frames. Each element has its place in them, with room for its triangles
/// as seen from both sides.
class PanelRenderer
{
public:
    explicit PanelRenderer(bool isReversed) : m_IsReversed(isReversed) {}
    ~PanelRenderer()
    {
        Call("FreeBuffer", m_VertexBuffer);
        Call("FreeBuffer", m_IndexBuffer);
    }
    PanelRenderer(const PanelRenderer&) = delete;

    void Draw(const Element* elements, Material& material)
    {
        m_Material = &material;
        // The buffers are written in place, so the device must be done with the frame that read
        // them last.
        Call("WaitForCPUFencePassed", m_Fence);
        // Brings each element up to date before any is drawn, hidden ones too; one that is shown
        // again later then has its right mesh and place.
        for (int i = 0; i < kElementCount; ++i)
            Update(i, elements[i], GetMatrix(elements, i));
        // Starts with the elements that have no parent. The others are reached through theirs,
        // from which they take scissor and mask depth.
        for (int i = 0; i < kElementCount; ++i)
            if (GetParent(elements, i) < 0)
                DrawElement(elements, i, RectInt(0, 0, kWidth, kHeight), 0);
        // The scissor would otherwise stay on and cut what is drawn next, such as the following
        // picture.
        Call("DisableScissor");
        m_Fence = Call<uint32_t>("InsertCPUFence");
    }

private:
    // The room in the buffers for each element. A mesh from MakeMesh has to fit, since the jobs
    // write into vectors of just this size.
    static constexpr int kVertexCount = 256, kIndexCount = 1024; // of a mesh
    // What the buffers hold for an element, so that Update can tell what has changed.
    struct Drawn
    {
        Element element;
        Matrix4x4f matrix;
        std::vector<UIRVertex> vertices; // where the element itself has them
        uint32_t indexCount = 0;
        bool isNew = true;
    };

    // Only an element with a lower index can be a parent, so there are no circles and the
    // recursions end. For element 3, a value of 1 is its parent, while 3 or 12 mean none.
    static int GetParent(const Element* elements, int index)
    {
        const int parent = elements[index].values[Element::kParent];
        return parent < index ? parent : -1;
    }
    static Matrix4x4f GetMatrix(const Element* elements, int index)
    {
        const int parent = GetParent(elements, index);
        const Matrix4x4f own = elements[index].GetMatrix();
        // The parent's matrix stands on the left, so the element's own place, turn and scale apply
        // within the parent.
        return parent < 0 ? own : GetMatrix(elements, parent) * own;
    }
    // Reversed, element 0 has slot 6 and element 6 has slot 0.
    int GetSlot(int index) const { return m_IsReversed ? kElementCount - 1 - index : index; }

    // Does the least that brings an element's slot up to date: a changed mesh is built and written
    // with its indices, a changed matrix writes the vertices only, and otherwise nothing is
    // written. The matrix includes the parents, so a child is moved along with its parent though
    // none of its own values has changed.
    void Update(int index, const Element& element, const Matrix4x4f& matrix)
    {
        Drawn& drawn = m_Drawn[index];
        const int first = GetSlot(index) * kVertexCount, firstIndex = GetSlot(index) * 2 * kIndexCount;
        std::vector<UIRVertex> vertices(kVertexCount);
        if (drawn.isNew || !drawn.element.HasSameMesh(element))
        {
            const MeshWriteData mesh = MakeMesh(element, m_Painter);
            // Kept without the matrix, so that each later move starts from the original vertices.
            // Moving the moved ones would apply the old matrix as well and add up rounding errors.
            drawn.vertices.assign(mesh.vertices, mesh.vertices + mesh.vertexCount);
            drawn.indexCount = mesh.indexCount;
            // The first half holds the triangles as they are, the second half the same ones in the
            // other winding, which DrawMesh needs to take a mask away.
            std::vector<uint16_t> indices(2 * kIndexCount); // also from behind
            ConvertMeshJobData convert{.source = mesh.vertices,
                                       .destination = vertices.data(),
                                       .vertexCount = int32_t(mesh.vertexCount),
                                       .transform = matrix};
            CopyClosingMeshJobData close{};
            convert.sourceIndices = close.sourceIndices = mesh.indices;
            convert.destinationIndices = indices.data();
            close.destinationIndices = indices.data() + kIndexCount;
            convert.indexCount = close.indexCount = int32_t(mesh.indexCount);
            // Indices count from the start of the shared vertex buffer: in slot 2, they begin at
            // 512. The highest slot begins at 1536, well within 16 bits.
            convert.indexOffset = close.indexOffset = uint16_t(first);
            JobFence fences[] = {UIRJobs::ScheduleConvertMeshJobs(&convert, 1),
                                 UIRJobs::ScheduleCopyClosingMeshJobs(&close, 1)};
            // The jobs read the mesh and write into local vectors, so both must end before the
            // indices are written out and the mesh's memory is used again.
            for (JobFence& fence : fences)
                SyncFence(fence);
            Write(m_IndexBuffer, firstIndex, indices);
        }
        else if (drawn.matrix != matrix)
        {
            // Indices don't depend on the matrix, so those already in the buffer stay valid.
            NudgeJobData nudge{.source = drawn.vertices.data(),
                               .destination = vertices.data(),
                               .count = int32_t(drawn.vertices.size()),
                               .transform = matrix};
            JobFence fence = UIRJobs::ScheduleNudgeJobs(&nudge, 1);
            SyncFence(fence);
        }
        else
            return;
        drawn.element = element;
        drawn.matrix = matrix;
        drawn.isNew = false;
        // Writes the whole slot. What the mesh doesn't use is filled with zeros in place of an
        // older, larger mesh's vertices.
        Write(m_VertexBuffer, first, vertices);
    }
    /// Writes data in two parts, as the toolkit sends data that don't lie together.
    template <class T>
    static void Write(void* buffer, int first, const std::vector<T>& data)
    {
        // The place is counted in elements of T, the ranges in bytes: 2048 indices from place 2048
        // on give begin = 4096 and half = 2048. The data must have an even count, as both sizes
        // used here do, or the halves would not meet.
        const auto begin = uint32_t(first * int(sizeof(T))), half = uint32_t(data.size() * sizeof(T) / 2);
        // The later half comes first, so the ranges are not in the order of their addresses
        // either.
        const GfxBufferRange ranges[] = {{begin + half, half, data.data() + data.size() / 2},
                                         {begin, half, data.data()}};
        Call("UpdateBufferRanges", buffer, &ranges[0], 2, int32_t(begin), int32_t(begin + 2 * half));
    }

    // Draws an element and then those below it, in the order of their indices, so that later ones
    // lie on top. The scissor is this call's own copy: narrowing it affects the children, but not
    // the siblings.
    void DrawElement(const Element* elements, int index, RectInt scissor, int depth) const
    {
        const Element& element = elements[index];
        // Returns before the children are reached, so they are hidden with it.
        if (element.values[Element::kIsHidden] % 4 == 1)
            return;
        enum Clip
        {
            kNoClip,
            kSquareClip,
            kOwnShape
        };
        const int clip = element.values[Element::kClip] % 3;
        // Painted before its own clipping is set up, which is meant for the children alone.
        DrawMesh(index, kPaint, depth, scissor);
        if (clip == kSquareClip)
        {
            const Rectf rect = element.GetRect();
            const Vector3f from = m_Drawn[index].matrix.MultiplyPoint3(Vector3f::kZero);
            const Vector3f to = m_Drawn[index].matrix.MultiplyPoint3(Vector3f(rect.width, rect.height, 0));
            // Intersects the box with the scissor handed down. From (12, 8) to (72, 48) in the
            // full panel gives (12, 8, 60, 40). Boxes that don't meet get a size of 0 rather than
            // a negative one.
            const int x = std::max(scissor.x, int(from.x)), y = std::max(scissor.y, int(from.y));
            scissor = RectInt(x, y, std::max(std::min(scissor.x + scissor.width, int(to.x)) - x, 0),
                              std::max(std::min(scissor.y + scissor.height, int(to.y)) - y, 0));
        }
        const bool isMask = clip == kOwnShape;
        // Raises the stencil within the element's shape from depth to depth + 1. The children are
        // drawn where it has that value, and the pop lowers it again, so the next sibling finds
        // the stencil as it was.
        if (isMask)
            DrawMesh(index, kPushMask, depth, scissor);
        for (int i = index + 1; i < kElementCount; ++i)
            if (GetParent(elements, i) == index)
                DrawElement(elements, i, scissor, depth + isMask);
        if (isMask)
            DrawMesh(index, kPopMask, depth + 1, scissor);
    }

    enum Purpose
    {
        kPaint,
        kPushMask,
        kPopMask ///< its triangles are seen from behind
    };
    // Draws an element's triangles where the stencil equals the depth, which is inside all masks
    // around it. For a mask, it changes the stencil instead of the colours.
    void DrawMesh(int index, Purpose purpose, int depth, const RectInt& scissor) const
    {
        GfxDevice& device = *GetGfxDevice();
        // Has to come before the states below. The pass brings back its own blend state, which a
        // mask drawn before has replaced.
        m_Material->SetPass(0);
        GfxStencilState state;
        state.enabled = true;
        state.front.function = state.back.function = kFuncEqual;
        if (purpose != kPaint)
        {
            // One state serves both ways: front faces count up and back faces count down, and the
            // half of the indices that is drawn decides which. A pixel that is covered twice still
            // counts once, since after the first time it no longer equals the depth.
            state.front.passOp = kStencilOpIncrementSaturate;
            state.back.passOp = kStencilOpDecrementSaturate;
            GfxBlendState unseen;
            unseen.targets[0].writeMask = 0;
            device.SetBlendState(device.CreateBlendState(unseen));
        }
        Call("SetStencilState", Call<const void*>("CreateStencilState_Injected", &state), depth);
        // The device counts the scissor from the bottom: y = 8 with a height of 40 becomes 80 - 8
        // - 40 = 32.
        const RectInt fromBelow(scissor.x, kHeight - scissor.y - scissor.height, scissor.width, scissor.height);
        Call("SetScissorRect_Injected", &fromBelow);
        // Handed over as plain memory, so the order and size of the fields matter. Taking away the
        // mask in slot 3 starts at index (3 * 2 + 1) * 1024 = 7168, the half with the other
        // winding.
        struct
        {
            uint32_t firstIndex, indexCount, firstVertex, vertexCount;
        } const range = {uint32_t(GetSlot(index) * 2 + (purpose == kPopMask)) * kIndexCount, m_Drawn[index].indexCount,
                         uint32_t(GetSlot(index) * kVertexCount), uint32_t(m_Drawn[index].vertices.size())};
        if (range.indexCount > 0)
            Call("DrawRanges", m_IndexBuffer, &m_VertexBuffer, 1, &range, 1, m_Declaration);
    }

    /// Declares the channels that the shader reads.
    static VertexDeclaration* GetDeclaration()
    {
        VertexChannelLayout layout;
        // Offsets have to fit in a byte. The last channel takes four floats from outerArc on, and
        // so includes the two that follow it in the vertex.
        const auto set = [&](uint32_t channel, size_t offset, VertexAttributeFormat format, uint8_t dimension)
        {
            layout.channels[channel].offset = uint8_t(offset);
            layout.channels[channel].format = format;
            layout.channels[channel].dimension = dimension;
        };
        set(kChannelPosition, offsetof(UIRVertex, position), kVertexFloat, 3);
        set(kChannelColor, offsetof(UIRVertex, tint), kVertexUNorm8, 4);
        set(kChannelTexCoord0, offsetof(UIRVertex, uv), kVertexFloat, 2);
        set(kChannelTexCoord0 + 3, offsetof(UIRVertex, flags), kVertexUNorm8, 4);
        set(kChannelTexCoord0 + 6, offsetof(UIRVertex, outerArc), kVertexFloat, 4);
        return GetGfxDevice()->GetVertexDeclaration(layout, kPanelVertices);
    }

    // Makes one buffer with room for each element's mesh; the stride is the size of one vertex or
    // index.
    static void* Allocate(int meshSize, size_t stride, bool isVertexBuffer)
    {
        return Call<void*>("AllocateBuffer", kElementCount * meshSize, int32_t(stride), isVertexBuffer);
    }

    const bool m_IsReversed; ///< the last element has the first place
    void* const m_VertexBuffer = Allocate(kVertexCount, sizeof(UIRVertex), true);
    void* const m_IndexBuffer = Allocate(2 * kIndexCount, sizeof(uint16_t), false);
    VertexDeclaration* const m_Declaration = GetDeclaration();
    Material* m_Material = nullptr;
    uint32_t m_Fence = 0;
    Drawn m_Drawn[kElementCount];
    UIPainter2D m_Painter;
};

struct PanelStoriesTest : JobThreads, ScriptingSystem, OnAllDevices
{
    // Opens a frame on the device, which the destructor ends, and makes the material and the
    // target that both renderers of a story share.
    PanelStoriesTest()
    {
        GetGraphicsCaps().FinishInitialization();
        ResolveStaticVertexFormats();
        InitializeRenderingManagers();
        GetGfxDevice()->BeginFrame();
        material = Material::CreateMaterial(AddEngineShader("UIToolkit"), 0);
        Texture2D* const texture = Texture2D::Create(); // as an atlas, it has a place for what has no picture
        texture->InitTexture(8, 8, kTextureFormatRGBA32);
        texture->SetFilterMode(kTexFilterPoint);
        dynamic_array<ColorRGBA32> pixels;
        // Red falls by 30 with each row and green with each column, so a shifted or flipped
        // picture shows: the last pixel has 255 - 7 * 30 = 45 in both.
        for (int i = 0; i < 64; ++i)
            pixels.emplace_back(uint8_t(255 - i / 8 * 30), uint8_t(255 - i % 8 * 30), 255, 255);
        texture->SetAllPixels32(0, pixels.data(), pixels.size());
        texture->Apply();
        material->SetTexture(FastPropertyName("_MainTex"), texture);
        target = MakeObject<RenderTexture>();
        RenderTextureDesc desc;
        desc.width = kWidth;
        desc.height = kHeight;
        desc.colorFormat = kFormatRGBA8_UNorm;
        // The masks need the stencil part.
        desc.depthStencilFormat = kFormatD32_SFloat_S8_UInt;
        target->SetRenderTextureDesc(desc);
        target->Create();
    }
    ~PanelStoriesTest() override
    {
        // The target must not be active any more when it is destroyed below.
        RenderTexture::SetActive(nullptr);
        GetGfxDevice()->EndFrame();
        DestroyAllObjects();
        CleanupRenderingManagers();
        ClearStaticVertexFormats();
    }

    void Draw(PanelRenderer& renderer)
    {
        RenderTexture::SetActive(target);
        // Sets the stencil to 0, the depth at which elements without a parent are drawn.
        GraphicsHelper::Clear(kGfxClearAll, {0.2F, 0.2F, 0.2F, 1}, 1, 0);
        Matrix4x4f projection;
        // Bottom is kHeight and top is 0, so y runs downwards as in the panel.
        projection.SetOrtho(0, kWidth, kHeight, 0, -1, 100);
        GetGfxDevice()->SetProjectionMatrix(projection);
        GetGfxDevice()->SetViewMatrix(Matrix4x4f::identity);
        GetGfxDevice()->SetWorldMatrix(Matrix4x4f::identity);
        renderer.Draw(elements, *material);
    }
    Picture Look()
    {
        RenderTexture::SetActive(nullptr);
        GetGfxDevice()->FinishRendering();
        Picture picture{kWidth, kHeight, std::vector<uint8_t>(kWidth * kHeight * 4)};
        AsyncGPUReadbackData data;
        // The readback writes straight into the picture's rows, so these must have their full size
        // before. Update(true) then waits until the pixels are there.
        data.Init(picture.rows.size(), kMemTempJobAlloc, picture.rows.data());
        data.RequestTexture(*target, TextureRegion::OfLevel(*target, 0), kFormatRGBA8_UNorm);
        EXPECT_EQ(data.Update(true), kAsyncReadbackDone);
        return picture;
    }

    Element elements[kElementCount];
    Material* material = nullptr;
    RenderTexture* target = nullptr;
    CapturedLog log;
};
} // namespace

TEST_P(PanelStoriesTest, LooksLikeANewOne)
{
    // Tells one story and returns what went wrong, or an empty text if nothing did. It starts from
    // the same elements and an unused renderer each time, so no story depends on another.
    const auto tell = [&](ToldStory& story) -> std::string
    {
        // Values that are not named are 0, so at first element 0 is the parent of all the others,
        // and nothing is clipped or hidden.
        for (int i = 0; i < kElementCount; ++i)
            elements[i] = {{i, i, i, i, 2 * i}};
        PanelRenderer renderer(false);
        while (story.NextStep())
        {
            const int index = story.Pick(kElementCount), property = story.Pick(Element::kPropertyCount),
                      value = story.Pick(16);
            story.Tell("%s of %d: %d", Element::kNames[property], index, value);
            elements[index].values[property] = value;
            // Draws after some steps only, so that several changes can come together between two
            // frames.
            if (story.Toss())
                Draw(renderer);
        }
        // The last changes may not have been drawn yet.
        Draw(renderer);
        // Has to be read before the other renderer draws, as both use the same target.
        const Picture seen = Look();
        PanelRenderer other(true);
        Draw(other);
        // Anything that was logged on the way fails the story too, even if the pictures are equal.
        return (seen.CountDifferences(Look()) == 0 ? "" : "it looks different") + log.TakeText();
    };
    TellStories({.count = 12, .length = 30}, tell);
}
INSTANTIATE_ON_ALL_DEVICES(PanelStoriesTest);
