/*
 * Writes a purchase after the times of the base class, with the receipt as an object at the end.
 */
#include "Modules/Analytics/Events/TransactionEventRecord.h"

void TransactionEventRecord::WriteFields(JSONWrite& writer) const
{
    EventRecord::WriteFields(writer);
    writer.Transfer(productID, "productid");
    writer.Transfer(amount, "amount");
    writer.Transfer(currency, "currency");
    writer.Transfer(transactionID, "transactionid");
    writer.Transfer(isFromPurchaseService, "iap_service");
    // Without data and signature there is no "receipt"; with one of them, the object holds just
    // that one.
    if (receiptData.empty() && receiptSignature.empty())
        return;
    writer.BeginField("receipt");
    if (!receiptData.empty())
        writer.Transfer(receiptData, "data");
    if (!receiptSignature.empty())
        writer.Transfer(receiptSignature, "signature");
    writer.EndField();
}
