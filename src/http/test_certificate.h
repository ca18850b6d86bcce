/*
 * Gives tests a throwaway TLS identity: each call builds an EC key and a certificate signed with
 * it, writes both as PEM to a new temporary file and notes the path in a static list, whose
 * destructor deletes the files at normal exit.
 */
#pragma once

#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace http {

// Files that vanish with the process.
struct TestFiles {
    ~TestFiles() {
        for (const std::string& path : paths) std::remove(path.c_str());
    }
    std::vector<std::string> paths;
};

// Writes a self-signed certificate for 127.0.0.1, which ends in so many seconds, and its key into one file.
inline std::string MakeCertificate(long seconds = 3600) {
    // mkstemp below replaces the six X in place, so path then names the file it created.
    std::string path = (std::filesystem::temp_directory_path() / "certificate-XXXXXX").string();
    EVP_PKEY* key = EVP_EC_gen("P-256");
    X509* certificate = X509_new();
    X509_set_version(certificate, X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
    X509_gmtime_adj(X509_getm_notBefore(certificate), 0);
    // A negative number of seconds gives a certificate that has already expired.
    X509_gmtime_adj(X509_getm_notAfter(certificate), seconds);
    X509_set_pubkey(certificate, key);
    X509_NAME* name = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("test"), -1, -1, 0);
    X509_set_issuer_name(certificate, name);
    // Clients that check an IP address match it against this extension, not the common name.
    X509_EXTENSION* address = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "IP:127.0.0.1");
    X509_add_ext(certificate, address, -1);
    X509_EXTENSION_free(address);
    // Signing comes last, since the signature covers the fields set above.
    X509_sign(certificate, key, EVP_sha256());
    std::FILE* file = fdopen(mkstemp(path.data()), "w");
    PEM_write_X509(file, certificate);
    PEM_write_PrivateKey(file, key, nullptr, nullptr, 0, nullptr, nullptr);
    std::fclose(file);
    X509_free(certificate);
    EVP_PKEY_free(key);
    static TestFiles files;
    return files.paths.emplace_back(path);
}

}  // namespace http
