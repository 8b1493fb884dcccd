/*
 * Runs the registered benchmarks and, below the usual console output, prints a table that sets a
 * work of ours beside the same work done by another library or by hand. Batches of runs go to the
 * console as they come in, and are also kept as title, argument values and seconds per iteration.
 * Once the runs are over, the kept entries are paired by title and values, so a benchmark's name
 * decides whether it gets a line.
 */
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstdio>
#include <string>
#include <vector>

namespace
{
/// Ends the output with a line for each work that others did, too.
class Reporter final : public benchmark::ConsoleReporter
{
public:
    Reporter() : ConsoleReporter(OO_Defaults) {}

    void ReportRuns(const std::vector<Run>& runs) override
    {
        ConsoleReporter::ReportRuns(runs);
        // Aggregates such as means and medians are left out, as are failed runs. The accumulated
        // time is in seconds for all iterations together, hence the division; the 1 guards against
        // a count of zero.
        for (const Run& run : runs)
            if (!run.error_occurred && run.run_type == Run::RT_Iteration)
                m_Works.push_back({GetTitle(run.run_name.function_name), GetValues(run.run_name.args),
                                   run.real_accumulated_time / double(std::max(run.iterations, int64_t(1)))});
    }

    void Finalize() override
    {
        printf("\n%-44s %15s %15s %14s\n", "", "ours", "theirs", "times as fast");
        // Times are kept in seconds: 0.000002 for ours and 0.000006 for theirs print as 2.00 us,
        // 6.00 us and 3.00.
        for (const Work& theirs : m_Works)
            if (const Work* const ours = FindOurs(theirs))
                printf("%-44s %12.2f us %12.2f us %14.2f\n", (theirs.title + theirs.values).c_str(), ours->time * 1e6,
                       theirs.time * 1e6, theirs.time / ours->time);
    }

private:
    struct Work
    {
        std::string title;
        std::string values; ///< "/1/16"
        double time;
    };

    /// Without a fixture's name.
    static std::string GetTitle(const std::string& function) { return function.substr(function.rfind('/') + 1); }

    // Drops the arguments' names, so that works compare by value: "size:16/4" becomes "/16/4". No
    // slash follows the last argument, so it ends with the text; an empty text gives an empty
    // result.
    static std::string GetValues(const std::string& arguments)
    {
        std::string values;
        for (size_t begin = 0; begin < arguments.size();)
        {
            const size_t end = std::min(arguments.find('/', begin), arguments.size());
            const std::string argument = arguments.substr(begin, end - begin);
            values += '/' + argument.substr(argument.find(':') + 1); // which may have no name
            begin = end + 1;
        }
        return values;
    }

    /// The work's name is ours with theirs behind it: "CastRays_Bullet", "InvertMatricesWithEigen". Ours may have been
    /// done in more ways, of which the fastest counts.
    const Work* FindOurs(const Work& theirs) const
    {
        constexpr const char* kOthers[] = {
            "absl",   "Boost",         "Bullet",   "CGAL",         "Cereal",    "Chipmunk", "Clipper",
            "Eigen",  "ImGui",         "Irrlicht", "LibraryAlone", "Libnoise",  "libvpx",   "libyuv",
            "memcpy", "Ogre",          "OpenAL",   "Pixman",       "PlainGL",   "POSIX",    "Potrace",
            "Qhull",  "SDL",           "Squish",   "SndFile",      "std",       "Stb",      "TBB",
            "Tess2",  "WithoutEngine", "YUV",      "ByHand",       "RapidJSON", "Spdlog",   "Nlohmann"};
        const auto* const other =
            std::ranges::find_if(kOthers, [&](const char* name) { return theirs.title.ends_with(name); });
        if (other == std::end(kOthers))
            return nullptr;
        std::string title = theirs.title.substr(0, theirs.title.size() - std::string(*other).size());
        // "InvertMatricesWith" is left of "InvertMatricesWithEigen" at this point, and "CastRays_"
        // of "CastRays_Bullet".
        for (const char* joint : {"_", "With"})
            if (title.ends_with(joint))
                title.resize(title.size() - std::string(joint).size());
        const Work* best = nullptr;
        // Ours may have further arguments behind theirs: "/1/4" answers "/1".
        for (const Work& ours : m_Works)
            if (ours.title == title && ours.values.starts_with(theirs.values) && (!best || ours.time < best->time))
                best = &ours;
        // Points into m_Works, so no work may be added while the result is in use.
        return best;
    }

    std::vector<Work> m_Works;
};
} // namespace

int main(int argumentCount, char** arguments)
{
    CurrentThread::SetMainThread();
    GetMemoryManager().LateStaticInitialize();
    benchmark::Initialize(&argumentCount, arguments);
    Reporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
    return 0;
}
