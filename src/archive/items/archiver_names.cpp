/*
 * Translates between the names of an archiver by searching one constant table. The lookups by
 * short name and application id hand out pointers into that table, which stay valid for the whole
 * run. FillArchiverNames uses the same search to complete a decoded record from whichever name it
 * has.
 */
#include "archive/items/archiver_names.h"

#include <algorithm>

#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

using Common::String;

constexpr char16_t kExchangeArchiver[] = u"MsExchangeArchiver";
constexpr uint32_t kDatabaseBackup = 1;  // a backup method

// An empty text means that the name is not known. The Exchange kind stands here twice, so a search
// by kind can't tell msex_db from msex_doc, while the short names are all different.
constexpr ArchiverNames kArchivers[] = {
    {u"ActiveDirectoryArchiver", u"ad", u"EE82FD09-613C-44F4-AC76-91E4A91A16F1",
     "017131FD-ABB7-4B39-8C5A-6F0A8EB70966", u"Microsoft Active Directory"},
    {u"ConversionInProgress", u"cvt", u"", "", u""},
    {u"FileArchiver", u"file", u"C9067F55-7342-4E9C-8B53-CC78844F366B", "", u""},
    {u"Forensic", u"frsc", u"", "29B591D4-5C9F-4B68-946D-AD32106849AB", u""},
    {u"ImageArchiver", u"disk", u"E14EA741-3272-40B1-9EE2-354188280187", "", u""},
    {u"IncompletePhysicalDataShipment", u"pdsi", u"", "6FA65817-181A-4EB3-8ADF-BD10C686CAC5", u""},
    {kExchangeArchiver, u"msex_db", u"18644FEE-ACAF-41eb-8A31-FCACBA44674A",
     "9127E80B-C6C3-4bbf-817D-517E4CE428FC", u"Microsoft Exchange Server"},
    {kExchangeArchiver, u"msex_doc", u"5CC01D95-1D28-47f3-B370-6988F82BB7A2", "", u""},
    {u"MsSqlArchiver", u"mssql", u"EB5E5DD1-E48A-4F92-A796-92379FEA9416",
     "BC3DA61F-A909-4A22-852E-81B3D92A4B94", u"Microsoft SQL Server"},
    {u"MySqlArchiver", u"mysql", u"0BCBD7B7-3469-43D5-B462-F84211C4D343",
     "0BCBD793-282C-4216-B5ED-9306EDF3A302", u"MySQL"},
    {u"OracleArchiver", u"oracle", u"02AC1ED1-E48A-4F92-A796-923790009416",
     "02AC1E0B-C6C3-4bbf-817D-517E4CE428FC", u"Oracle RDBMS"},
    {u"cPanelArchiver", u"cpanel", u"", "8F0372E1-9FED-42C3-8F8D-664FDD223C5E", u"cPanel"},
    {u"PhysicalDataShipment", u"pds", u"", "30BFB5EC-1B44-44DA-A547-FCDF8BF34AF0", u""},
    {u"SdkArchiver", u"sdk", u"FF064563-C2FE-41D0-97AB-346D8A834485", "", u""},
    {u"", u"ovt_sdk", u"", "", u""},
    {u"SystemStateArchiver", u"sst", u"707A9535-4351-4C88-A906-2661737712EA",
     "0AB8D017-65DB-4B8C-8500-41BC300E7DA3", u"System State"},
};

// Finds the first entry whose given member equals the name. Comparison is exact, and some GUIDs
// here mix upper and lower case, so an id has to be spelled as in the table.
const ArchiverNames* Find(const auto& name, auto ArchiverNames::*member) {
    const auto found = std::ranges::find_if(
        kArchivers, [&](const ArchiverNames& known) { return name == known.*member; });
    // An empty name must not match: searching for an empty application id would otherwise return
    // ConversionInProgress, the first entry without one.
    return name.empty() || found == std::end(kArchivers) ? nullptr : found;
}

}  // namespace

const ArchiverNames* FindArchiverByShortName(const String& short_name) {
    return Find(short_name, &ArchiverNames::ShortName);
}

const ArchiverNames* FindArchiverByApplicationId(const std::string& id) {
    return Find(id, &ArchiverNames::ApplicationId);
}

void FillArchiverNames(ArchiverInfo& archiver, uint32_t backup_method) {
    // Has to come before the general search by kind, which would stop at the first Exchange entry
    // and give msex_db even for documents. Only the backup method decides here: 1 gives msex_db,
    // any other value msex_doc.
    if (archiver.Kind == kExchangeArchiver) {
        archiver.ShortName = backup_method == kDatabaseBackup ? u"msex_db" : u"msex_doc";
    } else if (!archiver.Kind.empty()) {
        // The kind takes precedence: MsSqlArchiver sets the short name to mssql, replacing one
        // that the record already had.
        const ArchiverNames* const known = Find(archiver.Kind, &ArchiverNames::Kind);
        Common::CheckExpression(known, "it != container.end()");
        archiver.ShortName = known->ShortName;
    } else if (const ArchiverNames* const known = FindArchiverByShortName(archiver.ShortName)) {
        // Reached only without a kind: mysql gives MySqlArchiver. For ovt_sdk the table has no
        // kind either, so it stays empty, and an unknown short name leaves the record as it was
        // without an error.
        archiver.Kind = known->Kind;
    }
}

}  // namespace VizOdiziv
