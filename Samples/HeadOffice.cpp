// The server that the parcel hall of the sample game belongs to. It tells its address, then each line that it is sent,
// until it is ended. It answers what it has written down about evenings ("/letters") and about what went wrong
// ("/faults").

#include "Tests/Support/WebServer/WebServer.h"

#include <cstdio>
#include <mutex>
#include <sstream>
#include <unistd.h>

namespace
{
class Book
{
public:
    void Add(const std::string& what)
    {
        const std::lock_guard lock(m_Mutex);
        m_Text += (m_Text.empty() ? "" : ", ") + what;
    }
    std::string GetText()
    {
        const std::lock_guard lock(m_Mutex);
        return m_Text;
    }

private:
    std::mutex m_Mutex;
    std::string m_Text;
};

class Office
{
public:
    WebServer::Answer Answer(const WebServer::Request& request)
    {
        if (request.path == "/letters")
            return {.body = m_Letters.GetText()};
        if (request.path == "/faults")
            return {.body = m_Faults.GetText()};
        std::istringstream body(request.body);
        for (std::string line; std::getline(body, line);)
            Read(line);
        return {.body = request.path == "/config" ? R"({"prefs": {"boxes": 12}})" : ""};
    }

private:
    void Read(const std::string& line)
    {
        printf("%s\n", line.c_str());
        fflush(stdout);
        // What stands between two texts
        const auto find = [&](const std::string& before, const char* after) -> std::string
        {
            const size_t begin = line.find(before);
            const size_t end = begin == std::string::npos ? begin : line.find_first_of(after, begin + before.size());
            return end == std::string::npos ? "" : line.substr(begin + before.size(), end - begin - before.size());
        };
        const std::string event = find("\"type\":\"analytics.", ".");
        if (event == "custom")
            m_Letters.Add(find("\"name\":\"", "\"") + " " + find("\"evening\":", "}"));
        else if (event == "appStart" || event == "appInstall" || event == "deviceInfo")
            m_Letters.Add(event);
        else if (line.find("\"managed_exception\"") != std::string::npos)
            m_Faults.Add("exception " + find("\"counter\":", ","));
        else if (line.find("\"native_crash\"") != std::string::npos)
            m_Faults.Add("crash");
    }

    Book m_Letters;
    Book m_Faults;
};
} // namespace

int main()
{
    Office office;
    const WebServer server([&](const WebServer::Request& request) { return office.Answer(request); });
    printf("%s\n", server.GetURL("").c_str());
    fflush(stdout);
    pause();
}
