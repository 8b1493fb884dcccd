/*
 * Times three kinds of GUI work, wrapping text, handling buttons and stroking curves, with the
 * engine's classes and then with Dear ImGui. ImGuiContextScope gives the latter a context whose
 * first frame is already open. Text and curves go into a draw list of their own, while the buttons
 * run through whole frames.
 */
#include "Modules/IMGUI/Tests/GUISystem.h"
#include "Modules/TextRendering/Font.h"
#include "Modules/TextRendering/TextFormatter.h"
#include "Modules/UIToolkit/Painter/UIPainter2D.h"
#include "Runtime/Core/UTF16String.h"

#include <benchmark/benchmark.h>
#include <imgui/imgui.h>
#include <string>

// A text of 10,000 letters that is wrapped, 1,000 buttons and 1,000 curves, beside Dear ImGui. Its buttons are no calls
// into scripts, and nobody draws them. Its curves are lines, ours arcs; both keep within 0.02 of the curve.

namespace
{
std::string MakeLongText()
{
    std::string text;
    // 42 characters a time: 239 copies make 10,038, and resize cuts them to exactly 10,000.
    while (text.size() < 10'000)
        text += "The lamplighter goes from house to house, ";
    text.resize(10'000);
    return text;
}

void WrapText(benchmark::State& state)
{
    GUISystem system;
    const UTF16String text{core::string_ref(MakeLongText())};
    dynamic_array<TextMeshVertex> vertices;
    for (auto _ : state)
    {
        TextFormatter formatter(text.GetText(), text.GetLength(), GetBuiltinFont()->GetImpl(),
                                {.widthLimit = 500, .snapToPixels = true}, vertices);
        formatter.Prepare();
        formatter.Format();
        formatter.GroupByMaterial();
    }
}
BENCHMARK(WrapText)->Unit(benchmark::kMicrosecond);

struct ImGuiContextScope
{
    ImGuiContextScope()
    {
        ImGui::CreateContext();
        ImGuiIO& io = ImGui::GetIO();
        // No settings file is read or written.
        io.IniFilename = nullptr;
        io.DisplaySize = {320, 200};
        unsigned char* pixels;
        int width, height;
        // Called for its side effect: it builds the font atlas, which NewFrame expects to find.
        // DisplaySize has to be set before NewFrame too.
        io.Fonts->GetTexDataAsAlpha8(&pixels, &width, &height);
        ImGui::NewFrame();
    }
    ~ImGuiContextScope() { ImGui::DestroyContext(); }
};

void WrapText_ImGui(benchmark::State& state)
{
    ImGuiContextScope context;
    const std::string text = MakeLongText();
    ImDrawList list(ImGui::GetDrawListSharedData());
    for (auto _ : state)
    {
        // Empties the list but keeps its memory. Its stacks are emptied as well, so clip rectangle
        // and texture are pushed again: AddText leaves out lines outside the first and expects the
        // font's texture to be the current one.
        list._ResetForNewFrame();
        list.PushClipRect({0, 0}, {10'000, 10'000});
        list.PushTextureID(ImGui::GetIO().Fonts->TexID);
        list.AddText(ImGui::GetFont(), 13, {0, 0}, 0xFFFFFFFF, text.data(), text.data() + text.size(), 500);
    }
}
BENCHMARK(WrapText_ImGui)->Unit(benchmark::kMicrosecond);

/// An event that no button is interested in (0), and one that has them drawn (1).
void ShowButtons(benchmark::State& state)
{
    GUISystem system;
    system.RunScript("Game.GUITests", "ShowButtonWall");
    for (auto _ : state)
        if (state.range(0) == 0)
            system.Send(InputEvent::kKeyUp, {0, 0});
        else
        {
            system.Repaint();
            // Makes the end of the drawing count and not only its submission. Real time is
            // measured for the same reason, as a thread that waits uses little CPU time.
            system.window.device.FinishRendering();
        }
}
BENCHMARK(ShowButtons)->Arg(0)->Arg(1)->ArgName("drawn")->Unit(benchmark::kMicrosecond)->UseRealTime();

void ShowButtons_ImGui(benchmark::State& state)
{
    ImGuiContextScope context;
    // Closes the frame that ImGuiContextScope opened, since each round begins its own.
    ImGui::EndFrame();
    for (auto _ : state)
    {
        ImGui::NewFrame();
        ImGui::SetNextWindowPos({0, 0});
        ImGui::SetNextWindowSize({320, 200});
        ImGui::Begin("wall", nullptr, ImGuiWindowFlags_NoDecoration);
        for (int i = 0; i < 1000; ++i)
        {
            // ImGui makes the ID of a button from its label, and all are called "Play"; the number
            // keeps them apart.
            ImGui::PushID(i);
            // 25 columns and 40 rows, closer together than a button is large. Button 999 starts at
            // (24 * 12, 39 * 5) = (288, 195), still within the 320 x 200 window.
            ImGui::SetCursorPos({float(i % 25) * 12, float(i / 25) * 5});
            benchmark::DoNotOptimize(ImGui::Button("Play", {80, 20}));
            ImGui::PopID();
        }
        ImGui::End();
        ImGui::Render();
        benchmark::DoNotOptimize(ImGui::GetDrawData());
    }
}
BENCHMARK(ShowButtons_ImGui)->Unit(benchmark::kMicrosecond);

void StrokeCurves(benchmark::State& state)
{
    UIPainter2D painter;
    for (auto _ : state)
        for (int i = 0; i < 1000; ++i)
        {
            const auto x = float(i);
            painter.BeginPath();
            painter.MoveTo({x, 0});
            painter.BezierCurveTo({x + 30, 0}, {x + 30, 60}, {x + 60, 60});
            benchmark::DoNotOptimize(painter.Stroke());
        }
}
BENCHMARK(StrokeCurves)->Unit(benchmark::kMicrosecond);

void StrokeCurves_ImGui(benchmark::State& state)
{
    ImGuiContextScope context;
    ImGui::GetStyle().CurveTessellationTol = 0.004F; // with the usual 1.25 it would be off by 0.26
    ImGui::EndFrame();
    ImGui::NewFrame(); // takes it over
    ImDrawList list(ImGui::GetDrawListSharedData());
    for (auto _ : state)
    {
        list._ResetForNewFrame();
        list.PushClipRect({0, 0}, {10'000, 10'000});
        list.PushTextureID(ImGui::GetIO().Fonts->TexID);
        for (int i = 0; i < 1000; ++i)
        {
            const auto x = float(i);
            // The same four control points as in StrokeCurves, from (x, 0) to (x + 60, 60).
            list.AddBezierCubic({x, 0}, {x + 30, 0}, {x + 30, 60}, {x + 60, 60}, 0xFFFFFFFF, 1);
        }
    }
}
BENCHMARK(StrokeCurves_ImGui)->Unit(benchmark::kMicrosecond);
} // namespace
