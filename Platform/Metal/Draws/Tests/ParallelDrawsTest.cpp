/*
 * Draws eight columns from jobs and checks that none of them sees the constants of another. Each
 * job limits itself to one column by a scissor and draws over it again and again with a rising
 * strength, so that the final red tells which constants its last draw used. The columns are shared
 * objects made once, run in three rounds and released by the test at the end.
 */
#include "MetalDrawFixture.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Tests/Support/JobThreads.h"

namespace
{
// The job threads are the first base, so they start before the device and end after it.
struct ParallelDrawsTest : JobThreads, MetalDrawFixture
{
    ParallelDrawsTest() { g_GfxThreadingMode = kGfxThreadingModeNativeJobs; }
    // Runs before the bases are torn down, so the device is destroyed in direct mode.
    ~ParallelDrawsTest() override { g_GfxThreadingMode = kGfxThreadingModeDirect; }

    /// One column, which becomes brighter with each draw.
    struct Column : SharedObject
    {
        Column(MemLabelId label, int column, const GpuProgram* vertex, const GpuProgram* fragment)
            : SharedObject(label), x(column), programs{nullptr, vertex, fragment}
        {
        }

        static void Draw(SharedObject* job, SharedObject*)
        {
            const auto& column = static_cast<const Column&>(*job);
            // Jobs ask for the current device instead of using the fixture's member.
            auto& device = static_cast<GfxThreadableDevice&>(*GetGfxDevice());
            const GpuProgramParameters* const parameters[kShaderTypeCount] = {
                nullptr, column.programs[kShaderVertex]->GetParameters(),
                column.programs[kShaderFragment]->GetParameters()};
            // The triangle covers the whole target; the scissor keeps it out of the other jobs'
            // columns.
            device.SetScissorRect({column.x, 0, 1, 8});
            // A sheet for each job, as the fixture's material would be shared between threads.
            ShaderPropertySheet sheet(kMemShader);
            sheet.SetVector(FastPropertyName("_Tint"), {1, 1, 1, 1});
            device.SetShaders(column.programs, parameters, {&sheet, nullptr, &device.GetBuiltinParams()});
            // Column 0 makes 21 draws and ends at 20 / 255, column 7 makes 161 and ends at 160 /
            // 255. A draw replaces the one before, so only the last is seen.
            for (int i = 0; i <= 20 * (column.x + 1); ++i)
            {
                sheet.SetFloat(FastPropertyName("_Strength"), float(i) / 255);
                device.SetShaderPropertiesCopied(sheet);
                device.DrawProcedural(kPrimitiveTriangles, 3, 1);
            }
        }

        const int x;
        const GpuProgram* const programs[kShaderTypeCount];
    };
};
} // namespace

TEST_F(ParallelDrawsTest, JobsKeepTheirConstantsApart)
{
    GpuProgramMetal* const vertex = CreateScreenProgram();
    GpuProgramMetal* const fragment = CreateTintProgram();
    // Stops the test before the columns are allocated if the jobs would not be native ones.
    ASSERT_TRUE(AreNativeGraphicsJobsActive());
    SharedObject* columns[8];
    for (int x = 0; x < 8; ++x)
        columns[x] = NewWithLabel<Column>(kMemTempJobAlloc, kMemTempJobAlloc, x, vertex, fragment);
    for (int round = 0; round < 3; ++round)
    {
        // Keeps the result of one round from passing for that of the next.
        Clear();
        m_Device.ExecuteDeviceJobs(8, &Column::Draw, columns, nullptr, nullptr);
        for (int x = 0; x < 8; ++x)
            EXPECT_EQ(GetPixel(x, 3)[0], 20 * (x + 1));
    }
    for (SharedObject* column : columns)
        column->Release();
}
