/*
 * Chooses the transport of each web request by its address, the engine's file system for local
 * files and curl for the rest, and keeps the manager's register of living requests.
 */
#include "Modules/WebRequest/QuarnWebRequest.h"
#include "Modules/WebRequest/Transport/TransportCurl.h"
#include "Modules/WebRequest/Transport/TransportFile.h"
#include "Modules/WebRequest/WebRequestManager.h"

namespace
{
class CurlWebRequest final : public QuarnWebRequest
{
public:
    explicit CurlWebRequest(MemLabelId label) : QuarnWebRequest(label) { WebRequestManager::Get().AddRequest(*this); }

private:
    ~CurlWebRequest() override { WebRequestManager::Get().RemoveRequest(*this); }

    std::unique_ptr<Transport> CreateTransport(core::string_ref url) override
    {
        if (IsLocalFileURL(url))
            return std::make_unique<TransportFile>();
        return std::make_unique<TransportCurl>();
    }
};
} // namespace

QuarnWebRequest* QuarnWebRequest::Create()
{
    return NewWithLabel<CurlWebRequest>(kMemWebRequest, kMemWebRequest);
}
