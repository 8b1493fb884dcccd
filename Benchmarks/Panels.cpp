/*
 * Times one frame of a UI panel on the CPU. Panel::Change lays out a Yoga tree, builds three
 * meshes for each of twenty elements, and has jobs convert them into one large vertex buffer and
 * one index buffer. Add queues a job for each mesh and moves the write position on, so the meshes
 * of an element lie one after another in that element's own range. The frame ends when the jobs
 * have finished.
 */
#include "Modules/UIToolkit/Layout/Yoga/Yoga.h"
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Modules/UIToolkit/Renderer/MeshJobs.h"
#include "Modules/UIToolkit/Shapes/MeshBuilder.h"
#include "Tests/Support/JobThreads.h"

#include <benchmark/benchmark.h>
#include <vector>

// A panel of the UI toolkit with 400 elements, as scripts have it made. Each has round corners, a border and a dashed
// line. Twenty of them change in each frame, and three their size. Nobody draws it.

namespace
{
class Panel : JobThreads
{
public:
    static constexpr int kRowCount = 20, kElementCount = 400;

    Panel()
    {
        YGNodeStyleSetWidth(m_Root, 1600);
        // Twenty rows of twenty elements that share the width evenly: 1600 / 20 = 80 for each, as
        // long as no minimum width interferes.
        for (int row = 0; row < kRowCount; ++row)
        {
            YGNode* const line = YGNodeNew();
            YGNodeStyleSetFlexDirection(line, YGFlexDirectionRow);
            YGNodeInsertChild(m_Root, line, row);
            for (int i = 0; i < kElementCount / kRowCount; ++i)
            {
                m_Nodes.push_back(YGNodeNew());
                YGNodeStyleSetFlexGrow(m_Nodes.back(), 1);
                YGNodeStyleSetHeight(m_Nodes.back(), 40);
                YGNodeInsertChild(line, m_Nodes.back(), i);
            }
        }
        m_Painter.lineWidth = 2;
    }
    ~Panel() { YGNodeFreeRecursive(m_Root); }

    void Change(int frame)
    {
        // The three elements lie in rows 0, 7 and 19. A minimum of 40 changes nothing at a width
        // of 80, but 90 forces the element wider and makes its neighbours in the row narrower, so
        // the layout has work in each frame.
        for (const int element : {5, 150, 390})
            YGNodeStyleSetMinWidth(m_Nodes[element], frame % 2 == 0 ? 40 : 90);
        YGNodeCalculateLayout(m_Root, 1600, 900, YGDirectionLTR);

        m_Jobs.clear();
        for (int i = 0; i < 20; ++i)
        {
            // Steps of 20 below 400 give twenty different elements, so no two share a destination.
            // Frame 0 takes 0, 20, 40 and so on to 380, and frame 1 takes 7, 27, 47 and so on.
            const int element = (frame * 7 + i * 20) % kElementCount;
            YGNode* const node = m_Nodes[element];
            m_Rect = Rectf(0, 0, YGNodeLayoutGetWidth(node), YGNodeLayoutGetHeight(node));
            // Each element has a fixed range: element 2 starts at vertex 1024 and index 2048.
            m_Vertices = &m_Buffer[size_t(element) * kMostVertices];
            m_Indices = &m_IndexBuffer[size_t(element) * kMostVertices * 2];
            AddBackground();
            AddDashes();
        }
        JobFence fence = UIRJobs::ScheduleConvertMeshJobs(m_Jobs.data(), int32_t(m_Jobs.size()));
        // The next call clears m_Jobs and refills the kept copies, which the jobs read, so they
        // must not outlast this one.
        SyncFence(fence);
    }

private:
    // The background, border and dashes of one element have to fit into this together, and their
    // indices into twice as many.
    static constexpr size_t kMostVertices = 512;

    void Add(const MeshWriteData& mesh)
    {
        // The renderer in scripts keeps what it gets until the jobs are done.
        std::vector<UIRVertex>& vertices = m_KeptVertices[m_Jobs.size()];
        std::vector<uint16_t>& indices = m_KeptIndices[m_Jobs.size()];
        vertices.assign(mesh.vertices, mesh.vertices + mesh.vertexCount);
        indices.assign(mesh.indices, mesh.indices + mesh.indexCount);
        m_Jobs.push_back({.source = vertices.data(),
                          .destination = m_Vertices,
                          .vertexCount = int32_t(mesh.vertexCount),
                          .transform = Matrix4x4f::identity,
                          .sourceIndices = indices.data(),
                          .destinationIndices = m_Indices,
                          .indexCount = int32_t(mesh.indexCount)});
        m_Vertices += mesh.vertexCount;
        m_Indices += mesh.indexCount;
    }
    void AddBackground()
    {
        RectParams background{.rect = m_Rect, .subRect = Rectf(0, 0, 1, 1), .uvRegion = Rectf(0, 0, 1, 1)};
        BorderParams border{.rect = m_Rect, .widths = {2, 2, 2, 2}};
        background.radii.fill(Vector2f(8, 8));
        border.radii = background.radii;
        border.colors.fill(ColorRGBAf(1, 1, 1, 1));
        Add(MeshBuilder::MakeSolidRect(background, 0));
        Add(MeshBuilder::MakeBorder(border, 0));
    }
    void AddDashes()
    {
        m_Painter.BeginPath();
        // Dashes of 6 with gaps of 4, near the top and the bottom edge. A width of 80 gives x = 4,
        // 14 and so on to 64, which is seven on each edge.
        for (float x = 4; x + 6 < m_Rect.width; x += 10)
            for (const float y : {4.0F, m_Rect.height - 4})
            {
                m_Painter.MoveTo({x, y});
                m_Painter.LineTo({x + 6, y});
            }
        Add(m_Painter.Stroke());
    }

    YGNode* const m_Root = YGNodeNew();
    std::vector<YGNode*> m_Nodes;
    UIPainter2D m_Painter;
    Rectf m_Rect;
    std::vector<ConvertMeshJobData> m_Jobs;
    // Twenty elements with three meshes each need 60 slots.
    std::vector<UIRVertex> m_KeptVertices[60];
    std::vector<uint16_t> m_KeptIndices[60];
    // As the graphics card has them, and where the next mesh goes.
    std::vector<UIRVertex> m_Buffer = std::vector<UIRVertex>(kElementCount * kMostVertices);
    std::vector<uint16_t> m_IndexBuffer = std::vector<uint16_t>(kElementCount * kMostVertices * 2);
    UIRVertex* m_Vertices = nullptr;
    uint16_t* m_Indices = nullptr;
};

void ChangePanel(benchmark::State& state)
{
    Panel panel;
    int frame = 0;
    for (auto _ : state)
        panel.Change(frame++);
}
BENCHMARK(ChangePanel)->Unit(benchmark::kMicrosecond)->UseRealTime();
} // namespace
